import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { startBriefings } from '../../../tests/helpers/briefings';
import { dataRoot } from '../../../tests/helpers/own-data-root';
import { parseMarketStoryJson } from './parse-answer';

const MINUTE_MS = 60_000;
const answer = { headline: ['Chips lead', 'a calm tape'], narrative: ['Up.'], confidence: 70 };
const parse = (change: object) => parseMarketStoryJson(JSON.stringify({ ...answer, ...change }));

describe("parsing the agent's reply", () => {
  test.each([
    [{}, { regime: 'ai_infrastructure', themeLabel: 'Chips lead', confidenceLabel: 'Elevated' }],
    [{ headline: 'a\r\n\n b\nc\nd' }, { headline: ['a', 'b', 'c'] }],
    [{ narrative: 'Up 1.5%. Why? Chips! More.' }, { narrative: ['Up 1.5%.', 'Why?', 'Chips!'] }],
    [{ confidence: 150 }, { confidence: 99 }],
    [{ confidence: '72.5' }, { confidence: 73 }],
    [{ confidence: null }, { confidence: 1, confidenceLabel: 'Low' }],
  ])('with %j returns a story with %j', (change, story) => {
    expect(parse(change)?.story).toMatchObject(story);
  });

  test.each([{ headline: ['One', 2] }, { narrative: [' '] }, { confidence: undefined }])(
    'with %j returns null',
    (change) => expect(parse(change)).toBeNull(),
  );

  test.each([
    { structured_output: answer, result: 'Done.' },
    { result: answer },
    { result: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` },
  ])('finds the story in envelope %#', (envelope) => {
    expect(parseMarketStoryJson(JSON.stringify(envelope))?.story.headline).toEqual(answer.headline);
  });

  test('keeps the valid entries of its lists', () => {
    const item = { symbol: ' amd', insight: 'Up', severity: 'huge', evidence: ' ' };
    const pack = parse({
      watch: [null, { symbol: 'X' }, ...Array<object>(6).fill(item)],
      risks: [{ detail: 'Untitled' }, { title: 'Rates' }],
      catalysts: [{ title: 'No summary' }, { title: 'T', summary: 'S', tickers: [...'a bcdef'] }],
      calendar: [{ label: 'CPI', type: 'economic' }],
    });
    expect(pack).toMatchObject({
      watch: Array(5).fill({ symbol: 'AMD', insight: 'Up', severity: 'info', evidence: null }),
      risks: [{ title: 'Rates', detail: '' }],
      catalysts: [{ direction: 'mixed', confidence: 'low', tickers: [...'ABCDE'] }],
      calendar: [{ label: 'CPI', type: 'economic', timing: '' }],
    });
  });
});

describe('the market story route', () => {
  const cacheFile = path.join(dataRoot, 'market_story_cache.json');

  async function start() {
    const routes = await startBriefings(JSON.stringify(answer));
    const ask = async (context: object, rest: object = {}) =>
      (await routes.call('/market-story', { context, ...rest })).body;
    return { ...routes, ask };
  }

  test('runs the agent only when no stored pack is usable', async () => {
    const { ask, clock } = await start();
    const first = await ask({ a: 1, b: { c: 2, d: 3 } }, { provider: 'other' });
    expect(first).toMatchObject({ cached: false, provider: 'claude', language: 'en' });

    clock.now += 10 * MINUTE_MS;
    const changed = await ask({ a: 2 });
    expect(changed).toMatchObject({ cached: true, generatedAt: first['generatedAt'] });
    expect(changed['contextHash']).not.toBe(first['contextHash']);
    for (const rest of [{ language: 'HE' }, { provider: ' Codex ' }]) {
      expect((await ask({ a: 2 }, rest))['cached']).toBe(false);
    }

    clock.now += 10 * MINUTE_MS;
    expect((await ask({ b: { d: 3, c: 2 }, a: 1 }))['cached']).toBe(true);
    expect((await ask({ a: 2 }))['cached']).toBe(false);
    expect((await ask({ a: 2 }, { forceRefresh: true }))['cached']).toBe(false);
    clock.now += 180 * MINUTE_MS;
    expect(await ask({ a: 2 })).toMatchObject({ cached: false, phaseInfo: { phase: 'afternoon' } });
  });

  test('replaces a misspelt effort, which the agent tool would refuse', async () => {
    const { ask, agent } = await start();
    vi.stubEnv('MARKET_STORY_REASONING_EFFORT', 'hihg');
    await ask({});
    expect(agent.mock.lastCall?.[0].reasoningEffort).toBe('low');
  });

  test("leaves out last week's news", async () => {
    const { ask, agent } = await start();
    const folder = path.join(dataRoot, 'realtime_news/data');
    mkdirSync(folder, { recursive: true });
    const prompts = [];
    for (const date of ['2025-02-28', '2025-03-03']) {
      const time = `${date}T15:00:00.000Z`;
      const items = `item_uid,title,published_at_utc\n1,Stocks crash,${time}\n`;
      const brief = { generated_at_utc: time, overview_markdown: 'A day of panic.' };
      writeFileSync(path.join(folder, 'news_feed_items.csv'), items);
      writeFileSync(path.join(folder, 'news_feed_brief.json'), JSON.stringify(brief));
      await ask({}, { forceRefresh: true });
      prompts.push(agent.mock.lastCall?.[0].prompt);
    }
    const isNews = expect.stringMatching(/Stocks crash[^]*A day of panic/) as string;
    expect(prompts).toEqual([expect.not.stringMatching(/Stocks crash|panic/), isNews]);
  });

  test('keeps the newest 24 packs across a restart', async () => {
    const { ask } = await start();
    const hashes = [];
    for (let n = 0; n < 25; n += 1) {
      hashes.push((await ask({ n }, { forceRefresh: true }))['contextHash']);
    }
    const { entries } = JSON.parse(readFileSync(cacheFile, 'utf8')) as { entries: [string][] };
    expect(entries.map(([key]) => key.split(':').at(-1))).toEqual(hashes.slice(1));
    expect((await (await start()).ask({ n: 3 }))['cached']).toBe(true);
  });

  test('stores no failed run, and works without its cache file and without news', async () => {
    mkdirSync(cacheFile);
    mkdirSync(path.join(dataRoot, 'realtime_news/data/news_feed_items.csv'), { recursive: true });
    const { call, ask, agent } = await start();
    agent.mockResolvedValueOnce('No story today.').mockRejectedValueOnce(new Error('Timed out'));
    for (const [body, status] of [
      [{ context: {} }, 502],
      [{ context: {} }, 500],
      [{ context: [] }, 400],
      [{ context: {}, language: 'fr' }, 400],
    ] as const) {
      expect((await call('/market-story', body)).status).toBe(status);
    }
    expect((await ask({}))['cached']).toBe(false);
    expect((await ask({}))['cached']).toBe(true);
  });
});
