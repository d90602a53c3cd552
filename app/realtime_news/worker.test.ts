/** The real worker behind the routes, with stand-ins for the feeds, X and the agent tools. */
import { describe, expect, onTestFinished, test } from 'vitest';
import { installAgentToolStandIns } from '../../stand-ins/agent-tools';
import { startNewsStandIn } from '../../stand-ins/news';
import { startNewsRoutes } from '../../tests/helpers/realtime-news';
import type { RealtimeNewsRefreshReply } from '../shared/realtime-news';

const NOW = Date.parse('2025-03-04T15:00:00Z');

async function start(env: Record<string, string> = {}) {
  const news = await startNewsStandIn({ signsInByItself: true, now: () => NOW });
  const agents = installAgentToolStandIns();
  onTestFinished(async () => {
    agents.stop();
    await news.stop();
  });
  const routes = await startNewsRoutes({ ...news.environment, ...agents.env, ...env });
  const list = async () => (await routes.call<RealtimeNewsRefreshReply>('?limit=200')).body;
  return { ...routes, news, agents, list };
}

describe('without a sign-in to X', () => {
  test('a refresh reports a missing sign-in, but writes the items, the brief and the Hebrew texts', async () => {
    const { call, list, agents } = await start();
    expect(await call('/refresh', {})).toMatchObject({
      status: 409,
      body: { code: 'x_login_required', items: [], setup: { state: 'needs_login', feedTotal: 30 } },
    });
    const { items, brief } = await list();
    expect(new Set(items.map(({ sourceName }) => sourceName)).size).toBe(5);
    for (const item of items) {
      expect(NOW - Date.parse(item.publishedAtUtc!)).toBeLessThan(3_600_000);
      expect(item.summary).not.toContain('<');
      expect(item.sourceHandle).toBe('');
      expect(item.titleHe).toContain(/\((.+?)\)/.exec(item.title)![1]);
    }
    expect(brief).toMatchObject({ provider: 'codex_cli', sourceCount: 5, itemCount: 25 });
    expect(brief?.overviewMarkdownHe).toMatch(/^## [א-ת]/m);

    // With no new items, nothing changes and no agent runs.
    await call('/refresh', {});
    expect((await list()).items).toEqual(items);
    const [run, ...others] = agents.readCalls();
    expect(others).toEqual([]);
    expect(run?.args).toContain('read-only');
    expect(run?.args).not.toContain('--search');
  });

  test('failing feeds and agents do not affect the other items', async () => {
    const { call, list, news, agents } = await start();
    news.failNextFeed({ status: 429, body: 'Too Many Requests' });
    news.failNextFeed({ status: 200, body: '<html><body>Consent</body></html>' });
    news.failNextFeed({ status: 200, body: `<rss><channel>${' '.repeat(50e6)}</channel></rss>` });
    agents.behave('codex', 'login');
    agents.behave('claude', 'garbage');
    await call('/refresh', {});
    expect(await list()).toMatchObject({ total: 12, brief: null });

    agents.behave('claude');
    await call('/refresh', {});
    expect(await list()).toMatchObject({ total: 30, brief: { provider: 'claude_cli' } });
  });

  test('a refresh fails when no source responds, and does not report a missing sign-in', async () => {
    const { call, news } = await start();
    await news.stop();
    const { status, body } = await call('/refresh', {});
    expect([status, body['code']]).toEqual([500, 'no_news_source']);
  });

  test('a login without a browser returns an error', async () => {
    const { call } = await start({ NIMBREL_BROWSER: '/no/such/browser' });
    const { status, body } = await call('/x-login', {});
    expect([status, body['code']]).toEqual([502, 'x_browser_missing']);
    expect(body['error']).toContain('Chrome');
  });
});

test('the X session is kept between runs until X revokes it', async () => {
  const { call, list, news } = await start();
  const unreadable = await call('/x-login', { handles: ['missing_one'] });
  expect(unreadable).toMatchObject({ status: 502, body: { code: 'x_feed_unavailable' } });

  await call('/setup', { handles: ['Wire', 'missing_one'] }, 'PUT');
  expect(await call('/refresh', {})).toMatchObject({
    status: 200,
    body: { setup: { state: 'connected', xFeedTotal: 6 } },
  });
  const post = (await list()).items.find(({ sourceHandle }) => sourceHandle);
  expect(post).toMatchObject({ sourceId: 'x_wire', sourceName: '@Wire', author: 'Wire' });
  expect(post?.entryUrl).toBe(`${news.url}/Wire/status/${post?.entryId}`);

  news.revokeXSession();
  expect(await call('/refresh', {})).toMatchObject({ status: 409 });
  expect(await call('/x-login', {})).toMatchObject({
    status: 200,
    body: { message: 'X login completed and cached locally.', setup: { xFeedTotal: 6 } },
  });
});
