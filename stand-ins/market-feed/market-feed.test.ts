/*
 * Drives a running feed over HTTP and WebSocket and checks its bars, paging, rejections, injected
 * faults and streamed quotes. Each test gets its own server, whose clock reads the shared variable
 * `time`. That clock stands still until a test moves it, which keeps the expected counts exact.
 * The stream's updates run in real time, though, so its tests poll for records that should arrive
 * and rest briefly to show that no more come.
 */
import { once } from 'node:events';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { WebSocket } from 'ws';
import { startMarketFeedStandIn, type MarketFeedStandIn } from './index';

/** A Wednesday, 13:30:42 in New York. */
const start = Date.parse('2026-12-16T18:30:42Z');
const keys = { 'APCA-API-KEY-ID': 'key', 'APCA-API-SECRET-KEY': 'secret' };

let feed: MarketFeedStandIn;
let time: number;
beforeEach(async () => {
  time = start;
  // The feed calls this closure for the time, so assigning `time` in a test moves the clock of the
  // server that is already running.
  feed = await startMarketFeedStandIn({ now: () => time, updatesPerSecond: 20 });
});
afterEach(() => feed.stop());

/**
 * A successful answer fills `result`, a rejected one has a null `result` and an `error`. Entries
 * of `close` and `volume` can be null, for minutes without trades.
 */
interface Chart {
  chart: {
    result:
      | [
          {
            meta: { regularMarketPrice: number };
            timestamp?: number[];
            indicators: { quote: [{ close?: (number | null)[]; volume?: (number | null)[] }] };
          },
        ]
      | null;
    error: { code: string; description: string } | null;
  };
}

interface BarsPage {
  bars: Record<string, { t: string; o: number; c: number; v: number }[]>;
  next_page_token: string | null;
  message?: string;
}

/**
 * Puts the HTTP status next to the chart's own fields, so that one `toMatchObject` can check both.
 */
async function readChart(path: string): Promise<{ status: number } & Chart['chart']> {
  const response = await fetch(`${feed.url}/v8/finance/chart/${path}`);
  return { status: response.status, ...((await response.json()) as Chart).chart };
}

/**
 * Drops the HTTP status, and a rejected request yields just a `message` despite the declared type.
 */
async function readBars(query: string): Promise<BarsPage> {
  const response = await fetch(`${feed.url}/v2/stocks/bars?${query}`, { headers: keys });
  return (await response.json()) as BarsPage;
}

/**
 * The chart service counts in seconds, while `Date.parse` returns milliseconds.
 */
const seconds = (text: string) => Date.parse(text) / 1000;

describe('the chart service', () => {
  it('returns bars up to now, the open one with the current time', async () => {
    const period = `period1=${seconds('2026-12-16T09:00Z')}&period2=${seconds('2026-12-17T00:00Z')}`;
    const { result } = await readChart(`AAPL?${period}&interval=1m`);
    const [{ timestamp = [], indicators, meta }] = result!;
    expect(timestamp[0]).toBe(seconds('2026-12-16T14:30Z'));
    // 14:30 to 18:29 UTC gives 240 complete minutes, and the open minute is bar 241. Its timestamp
    // is the current time, 18:30:42, instead of the start of its minute.
    expect(timestamp).toHaveLength(241);
    expect(timestamp.at(-1)).toBe(start / 1000);
    expect(indicators.quote[0].close!.at(-1)).toBe(meta.regularMarketPrice);

    // The period is the same as before, so the earlier first bar, at 4:00 in New York, comes from
    // `includePrePost` alone.
    const extended = await readChart(`AAPL?${period}&interval=1m&includePrePost=true`);
    expect(extended.result![0].timestamp![0]).toBe(seconds('2026-12-16T09:00Z'));
    const quiet = await readChart(`QUIET?${period}&interval=1m`);
    expect(quiet.result![0].indicators.quote[0].close).toContain(null);
  });

  it('returns the same day in every interval', async () => {
    const volumeOf = async (interval: string) => {
      const { result } = await readChart(`AAPL?range=1d&includePrePost=true&interval=${interval}`);
      // Minutes without trades have a null volume and count as zero.
      return result![0].indicators.quote[0].volume!.reduce<number>((sum, v) => sum + (v ?? 0), 0);
    };
    // The daily volume includes trades outside the regular session, so the sums can match only
    // because these requests ask for `includePrePost` too.
    const byMinute = await volumeOf('1m');
    expect(await volumeOf('15m')).toBe(byMinute);
    expect(await volumeOf('1d')).toBe(byMinute);
  });

  // Midnight to midnight in New York, which is 05:00 UTC in winter, so the period touches neither
  // Friday's nor Sunday's trading.
  const saturday = `period1=${seconds('2026-12-12T05:00Z')}&period2=${seconds('2026-12-13T05:00Z')}`;
  it.each([
    ['an unknown symbol', 'NOSUCH?range=5d&interval=1d', 404, 'No data found'],
    ['an unknown interval', 'AAPL?range=5d&interval=3m', 422, 'interval=3m is not supported'],
    ['too many minutes', 'AAPL?range=1mo&interval=1m', 422, 'Only 8 days worth'],
    ['minutes of long ago', 'AAPL?range=1y&interval=5m', 422, 'within the last 60 days'],
    ['a weekend', `AAPL?${saturday}&interval=1m`, 400, "Data doesn't exist for startDate"],
    ['an end before the start', 'AAPL?period1=20&period2=10', 400, 'start date cannot be after'],
  ])('rejects %s', async (_name, path, status, description) => {
    expect(await readChart(path)).toMatchObject({
      status,
      result: null,
      error: { description: expect.stringContaining(description) as string },
    });
  });
});

describe('the market-data service', () => {
  it('returns several symbols page by page, each bar once', async () => {
    // Seven trading days for each of two known symbols make 14 bars, so a limit of 5 gives pages
    // of 5, 5 and 4. The limit counts bars across symbols, and one symbol's days can continue on
    // the next page. The end date is inclusive, and NOSUCH adds nothing.
    const query = 'symbols=MSFT,AAPL,NOSUCH&timeframe=1Day&start=2026-12-07&end=2026-12-15&limit=5';
    const pages: BarsPage[] = [];
    let token: string | null = '';
    while (token !== null) {
      const page = await readBars(`${query}&page_token=${token}`);
      pages.push(page);
      token = page.next_page_token;
    }
    const datesOf = (symbol: string) =>
      pages.flatMap(({ bars }) => bars[symbol] ?? []).map(({ t }) => t.slice(0, 10));
    const week = ['07', '08', '09', '10', '11', '14', '15'].map((day) => `2026-12-${day}`);
    expect(datesOf('AAPL')).toEqual(week);
    expect(datesOf('MSFT')).toEqual(week);
    expect(pages).toHaveLength(3);
  });

  it('matches the chart service, and reverts splits for unadjusted prices', async () => {
    const { result } = await readChart('NVDA?range=2d&interval=1d');
    const recent = await readBars('symbols=NVDA&timeframe=1Day&start=2026-12-15');
    // Both services must agree even on the unfinished day, which works because the clock doesn't
    // move between the two requests.
    expect(recent.bars.NVDA!.map(({ c }) => c)).toEqual(result![0].indicators.quote[0].close);

    // The last trading day before NVIDIA's ten-for-one split, so the raw price is ten times the
    // adjusted one. Both are rounded, hence the approximate comparison.
    const query = 'symbols=NVDA&timeframe=1Day&start=2024-06-07&end=2024-06-07';
    const raw = (await readBars(query)).bars.NVDA![0]!;
    const adjusted = (await readBars(`${query}&adjustment=split`)).bars.NVDA![0]!;
    expect(raw.c / adjusted.c).toBeCloseTo(10);
  });

  it('rejects invalid requests and requests without keys', async () => {
    expect(await readBars('symbols=AAPL&timeframe=7Sec')).toEqual({
      message: 'invalid timeframe: 7Sec',
    });
    // Calls `fetch` directly, because `readBars` adds the keys and hides the status.
    const response = await fetch(`${feed.url}/v2/stocks/bars?symbols=AAPL&timeframe=1Day`);
    expect(response.status).toBe(403);
  });
});

describe('faults', () => {
  it('apply once per request', async () => {
    const chart = `${feed.url}/v8/finance/chart/AAPL?range=1d&interval=1m`;
    // Faults queue up and are used in this order, one per request. The fourth request finds the
    // queue empty and succeeds.
    feed.failNext({ status: 429, body: 'Too Many Requests' });
    feed.failNext({ status: 200, body: '{"chart": <html>' });
    feed.failNext('hang');
    expect((await fetch(chart)).status).toBe(429);
    await expect((await fetch(chart)).json()).rejects.toThrow(SyntaxError);
    // A hanging request never answers, so the client has to give up by itself.
    await expect(fetch(chart, { signal: AbortSignal.timeout(100) })).rejects.toThrow('timeout');
    expect((await fetch(chart)).status).toBe(200);
  });
});

describe('the quote stream', () => {
  async function listen(...symbols: string[]) {
    const socket = new WebSocket(feed.environment.YAHOO_FINANCE_WS_URL);
    const records: string[] = [];
    socket.on('message', (data: Buffer) => {
      const { type, message } = JSON.parse(data.toString()) as { type: string; message: string };
      // The payload is binary. Latin-1 maps each byte to one character, so an ASCII symbol stays
      // searchable in the text.
      if (type === 'pricing') records.push(Buffer.from(message, 'base64').toString('latin1'));
    });
    await once(socket, 'open');
    socket.send(JSON.stringify({ subscribe: symbols }));
    return { socket, records };
  }
  // About three updates at 20 per second, long enough for an unwanted record to show up.
  const rest = (ms = 150) => new Promise((resolve) => setTimeout(resolve, ms));

  it('sends each trade once, and drops subscriptions that aren’t renewed', async () => {
    const { records } = await listen('AAPL', 'HALT', 'NOSUCH');
    // One record each for AAPL and HALT. The unknown symbol gets none, and with the clock standing
    // still there is no new trade to send.
    await expect.poll(() => records.length).toBe(2);
    await rest();
    expect(records).toHaveLength(2);

    // AAPL trades again within this second, but HALT doesn't, so a single record follows.
    time += 1000;
    await expect.poll(() => records.length).toBe(3);
    expect(records[2]).toContain('AAPL');

    // More than a minute passes without a new subscribe message, so AAPL's newer trades are no
    // longer sent.
    time += 61_000;
    await rest();
    expect(records).toHaveLength(3);
  });

  it('stops sending or disconnects on request', async () => {
    const { socket, records } = await listen('AAPL');
    await expect.poll(() => records.length).toBe(1);
    feed.stream.mute(true);
    // A new trade is due now, as in the previous test, so the silence comes from muting.
    time += 1000;
    await rest();
    expect(records).toHaveLength(1);
    feed.stream.drop();
    // The close event arrives in a later turn of the event loop, so listening after `drop` still
    // catches it.
    await once(socket, 'close');
  });
});
