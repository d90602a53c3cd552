import { spawn, spawnSync, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../../stand-ins/market-feed';
import { python } from '../../tests/helpers/python';

const script = path.join(import.meta.dirname, '../stream_yfinance_quotes.py');

interface Line {
  type: string;
  symbol?: string;
  time: number;
  last_price: number;
  volume: number;
}

/** A Wednesday at 13:30 in New York. The market's clock advances only when a test sets `time`. */
const start = Date.parse('2026-12-16T18:30:00Z');
let time: number;
let feed: MarketFeedStandIn;
let child: ChildProcessWithoutNullStreams;
let lines: Line[];

beforeEach(async () => {
  time = start;
  lines = [];
  feed = await startMarketFeedStandIn({ now: () => time, updatesPerSecond: 20 });
  child = spawn(python, ['-u', script, '--url', feed.environment.YAHOO_FINANCE_WS_URL]);
  createInterface({ input: child.stdout }).on('line', (line) => {
    lines.push(JSON.parse(line) as Line);
  });
});
afterEach(async () => {
  child.kill('SIGKILL');
  await feed.stop();
});

const send = (action: string, symbol: string) =>
  child.stdin.write(`${JSON.stringify({ action, symbol })}\n`);
const ticksOf = (symbol: string) =>
  lines.filter((line) => line.type === 'tick' && line.symbol === symbol);

describe('stream_yfinance_quotes.py', () => {
  it('emits the prices and volumes of the market', async () => {
    send('subscribe', 'AAPL');
    await expect.poll(() => ticksOf('AAPL').length).toBe(1);
    expect(lines[0]).toEqual({ type: 'subscribed', symbol: 'AAPL' });
    for (let beat = 1; beat <= 8; beat++) {
      time += 1000;
      // Waiting for each tick before moving the clock on gives one tick per second. The first
      // quote and eight beats make the nine ticks expected after unsubscribing.
      await expect.poll(() => ticksOf('AAPL').length).toBe(beat + 1);
    }
    const apple = feed.market.find('AAPL')!;
    const { trade, dayVolume } = feed.market.quote(apple, time);
    const ticks = ticksOf('AAPL');
    expect(ticks.at(-1)).toMatchObject({ last_price: trade.price, time: trade.at });
    // Tick volumes must add up to what was traded since `start`, so the first tick can't carry the
    // volume of the day so far.
    const traded = dayVolume - feed.market.quote(apple, start).dayVolume;
    expect(ticks.reduce((sum, { volume }) => sum + volume, 0)).toBe(traded);

    send('unsubscribe', 'AAPL');
    await expect.poll(() => lines.at(-1)).toEqual({ type: 'unsubscribed', symbol: 'AAPL' });
    time += 1000;
    // At 20 updates per second this leaves time for about three, so a tick that still came would
    // be counted below.
    await new Promise((resolve) => setTimeout(resolve, 150));
    expect(ticksOf('AAPL')).toHaveLength(9);
  });

  it('reconnects after garbage and a closed connection without reporting an error', async () => {
    send('subscribe', 'AAPL');
    send('subscribe', 'MSFT');
    await expect.poll(() => ticksOf('MSFT').length).toBe(1);
    feed.stream.sendRaw('{"message":"AAAA"} <html>');
    feed.stream.drop();
    time += 1000;
    await expect.poll(() => ticksOf('MSFT').length).toBeGreaterThan(1);
    await expect.poll(() => ticksOf('AAPL').length).toBeGreaterThan(1);
    // Neither an error nor a second `subscribed` line may follow the reconnect, although both
    // symbols get prices again.
    expect(lines.filter(({ type }) => type !== 'tick')).toEqual([
      { type: 'subscribed', symbol: 'AAPL' },
      { type: 'subscribed', symbol: 'MSFT' },
    ]);
  });

  it('exits with the server', async () => {
    send('subscribe', 'AAPL');
    await expect.poll(() => lines.length).toBeGreaterThan(0);
    child.stdin.end();
    // Exit code 0 without a signal means that the script ended by itself when its stdin closed.
    expect(await once(child, 'exit')).toEqual([0, null]);
  });

  it('has a probe that succeeds in a suitable interpreter', () => {
    expect(spawnSync(python, ['-u', script, '--probe'])).toMatchObject({ status: 0 });
  });
});
