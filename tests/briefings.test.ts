/** Briefings on the assembled server, with the stand-ins' agents and news. */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { DailyBriefingJob } from '../app/shared/daily-briefings';
import type { MarketStoryReply } from '../app/shared/market-story';
import type { ResearchBriefingRecord } from '../app/shared/research-briefings';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startNewsStandIn, type NewsStandIn } from '../stand-ins/news';
import { startServer, type TestServer } from './helpers/server';

const agents = installAgentToolStandIns();
let news: NewsStandIn;
let server: TestServer;

/**
 * The cast to Body checks nothing, and the status is dropped. A failed call therefore only shows
 * up in the expectations on the returned value.
 */
const post = async <Body>(address: string, body: object) =>
  (await server.call(`/api/${address}`, { method: 'POST', body })).body as Body;

beforeAll(async () => {
  news = await startNewsStandIn();
  server = await startServer({ env: { ...agents.env, ...news.environment } });
  await post('realtime-news-feed/refresh', {});
});

afterAll(async () => {
  await server.stop();
  await news.stop();
  agents.stop();
});

test.each([
  ['claude', 'en', '310 stocks are up and 190 are down.'],
  ['codex', 'he', '310 מניות עולות ו-190 יורדות.'],
  ['gemini', 'en', '310 stocks are up and 190 are down.'],
])('%s writes the market story in %s from context and news', async (provider, language, line) => {
  // The numbers agree with each other: 310 of 310 + 190 stocks are 62 percent. The two counts
  // return in the expected first sentence.
  const context = {
    deterministicRegime: 'semiconductors',
    deterministicConfidence: 71,
    breadth: { advancingPct: 62, advancing: 310, declining: 190 },
    topMovers: [{ symbol: 'AMD', changePct: -4.2, volumeRatio: 2.1, rsi: 31 }],
  };
  const pack = await post<MarketStoryReply>('ai/market-story', { context, provider, language });
  // The regime and the confidence of 71 are taken over from the context, and 71 is labelled
  // Elevated. The mover that fell 4.2 percent becomes the watch entry with the severity caution.
  expect(pack).toMatchObject({
    story: { regime: 'semiconductors', confidence: 71, confidenceLabel: 'Elevated' },
    watch: [{ symbol: 'AMD', severity: 'caution' }],
  });
  // The same counts are expected in each row, so a difference in this line comes from the language
  // alone.
  expect(pack.story.narrative[0]).toBe(line);
  expect([pack.risks.length, pack.catalysts.length]).toEqual([1, 4]);
  expect(pack.newsUpdatedAt).not.toBeNull();
});

test('a research briefing cites the news in its context', async () => {
  const context = {
    symbolSnapshot: { lastPrice: 187.2, changePercent: 1.2 },
    news: [{ title: 'Results', url: 'https://example.com/results' }],
  };
  const record = await post<ResearchBriefingRecord>('ai/research-briefing', {
    symbol: 'AAPL',
    context,
  });
  // The change of 1.2 is written with a sign and two decimals, as +1.20%.
  expect(record.briefingMarkdown).toContain('AAPL trades at 187.2, +1.20% on the day.');
  // The context holds only a title and a URL; the host is derived from the URL.
  expect(record.citations).toMatchObject([{ title: 'Results', host: 'example.com' }]);
});

test('writes the daily brief from the watchlist', async () => {
  const context = { watchlist: [{ symbol: 'SOXL', lastPrice: 20.5, changePercent: -3 }] };
  // The route answers with a job before the brief is written, so only the id is used here and the
  // result is fetched below.
  const { job } = await post<{ job: { id: string } }>('ai/daily-briefing/jobs', { context });
  // waitFor repeats the callback as long as the expectation in it throws, and then hands on the
  // value that it returns.
  const result = await vi.waitFor(async () => {
    const { body } = await server.call(`/api/ai/daily-briefing/jobs/${job.id}`);
    expect(body).toMatchObject({ job: { status: 'completed' } });
    return (body as { job: DailyBriefingJob }).job.result;
  });
  // The only symbol of the watchlist is down 3 percent, which gives the tone down and news about
  // that ticker.
  expect(result?.briefing).toMatchObject({ mood: { tone: 'down' }, news: [{ tickers: ['SOXL'] }] });
});

test.each(['realtime-news-feed', 'ai/daily-briefing/latest', 'ai/research-briefing/history/AAPL'])(
  '%s requires a sign-in',
  async (address) => {
    // Empty headers replace the default ones of the helper, which carry the sign-in.
    expect((await server.call(`/api/${address}`, { headers: {} })).status).toBe(401);
  },
);
