/*
 * Checks the anchors and the prompt together, then the normalizer on its own. `buildPrompt` starts
 * a local HTTP server in place of the historical data service, points the configuration at it and
 * runs the real fetch and prompt builder. Each test chooses how the daily and the intraday request
 * are answered. The normalizer needs no server and runs through a table of answers.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { buildStockAnalyzePrompt } from './analysis-prompt';
import { fetchStockAnalyzeMarketAnchors } from './anchors';
import { normalizeStockAnalysisResponse } from './normalize';

/** Already March 3 in UTC, but still March 2 in New York. */
const generatedAt = '2026-03-03T02:00:00.000Z';

type Answer = (reply: ServerResponse) => void;

/**
 * The nth date closes at 10 + n. The extra bar has no close, so it must be dropped, and `bars()`
 * therefore yields no usable bars.
 */
const bars =
  (...dates: string[]): Answer =>
  (reply) => {
    const data = dates.map((date, n) => ({ date, open: 1, high: 30, low: 0.5, close: 10 + n }));
    reply.end(JSON.stringify({ data: [...data, { date: '2026-01-01' }], warnings: ['Delayed.'] }));
  };
/**
 * The body is empty, so the status must be checked before the JSON is parsed.
 */
const refuse: Answer = (reply) => void reply.writeHead(409).end();

async function buildPrompt(daily: Answer, intraday: Answer) {
  const urls: string[] = [];
  const server = createServer(({ url = '' }, reply) => {
    urls.push(decodeURIComponent(url));
    // Both requests run at the same time, so the answer is picked by the query and not by arrival.
    // The space in '1 day' is sent as a plus sign.
    (url.includes('1+day') ? daily : intraday)(reply);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    // A request that was never answered would otherwise keep its connection open.
    server.close().closeAllConnections();
    vi.unstubAllEnvs();
  });
  vi.stubEnv('API_BASE_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`);
  const { signal } = new AbortController();
  const anchors = await fetchStockAnalyzeMarketAnchors({ symbol: 'a/b', generatedAt, signal });
  const prompt = buildStockAnalyzePrompt({ context: {}, language: 'en', generatedAt, anchors });
  // Sorted because the order of arrival isn't fixed.
  return { prompt, urls: urls.sort() };
}

test('uses the last close before the current day in New York as the previous close', async () => {
  const { prompt, urls } = await buildPrompt(
    bars('2026-02-26', '2026-02-27', '2026-03-02'),
    bars(),
  );
  const route = '/api/strategy-backtest/historical-bars/AB';
  // The current day is March 2 in New York. Going back 30 days gives January 31, and 5 days gives
  // February 25.
  expect(urls).toEqual([
    `${route}?startDate=2026-01-31&endDate=2026-03-02&barSize=1+day`,
    `${route}?startDate=2026-02-25&endDate=2026-03-02&barSize=5+mins&extendedHours=true&startTime=04:00:00&endTime=20:00:00`,
  ]);
  // The closes are 10, 11 and 12. March 2 is the current day, so 11 is the previous close.
  expect(prompt).toContain('close: 11 (prior session 2026-02-27: O 1 / H 30 / L 0.5 / C 11).');
  // Both replies carry the same warning, which appears once.
  expect(prompt).toContain('- Coverage notes: Delayed.\n\nANCHOR DATA JSON:\n{"previousClose":11,');
});

test('reports a failed fetch as a coverage note', async () => {
  // The intraday bar keeps the anchors from being null, so the daily failure can show up as a
  // note.
  const { prompt } = await buildPrompt(refuse, bars('2026-03-02T15:00:00Z'));
  expect(prompt).toContain('Coverage notes: historical-bars 1 day returned HTTP 409; Delayed.');
  expect(prompt).not.toContain('Previous daily close');
});

test('omits the anchors if no bars arrive before the timeout', async () => {
  vi.stubEnv('STOCK_ANALYZE_ANCHOR_FETCH_TIMEOUT_MS', '50');
  // The daily request is never answered and the intraday reply isn't JSON, so both lists stay
  // empty.
  const { prompt } = await buildPrompt(vi.fn(), (reply) => void reply.end('<html>'));
  expect(prompt).not.toContain('ANCHORS');
});

// 69.6 shows as 70 but is labelled medium, because the label uses the unrounded number. The level
// without a price is dropped before the limit of 8 applies.
test.each([
  [
    { assistantMessage: ' Up ', bias: 'Bullish', risk: [] },
    { headline: 'Up', bias: 'neutral', confidence: 50, risk: { score: 50 } },
  ],
  [
    { confidence: 150, symbol: 'BTC' },
    { confidence: 100, confidenceLabel: 'high', symbol: 'BTC-USD' },
  ],
  [{ confidence: '69.6' }, { confidence: 70, confidenceLabel: 'medium' }],
  [
    { tradeIdea: { side: 'LONG', entry: null, stop: '', target: '12.5' } },
    { tradeIdea: { side: 'long', entry: null, stop: null, target: 12.5, timeFrame: 'intraday' } },
  ],
  [
    { keyLevels: [{ price: null }, ...Array<object>(10).fill({ kind: 'zone', price: 1 })] },
    { keyLevels: Array<object>(8).fill({ kind: 'support', price: 1, strength: 'medium' }) },
  ],
  [
    { annotations: [{ price: null }, { kind: ' Stop ', priceLow: 2, color: 5 }] },
    { annotations: [{ kind: 'stop', price: null, priceLow: 2, color: null }] },
  ],
])('normalizes %j', (answer, expected) => {
  expect(normalizeStockAnalysisResponse(answer, 'BTC-USD')).toMatchObject(expected);
});
