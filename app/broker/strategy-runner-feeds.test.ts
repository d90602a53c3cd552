import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AccountReply } from '../shared/broker-records';
import type { MarketBar } from '../shared/market-bars';
import type { BrokerRouter } from './router';
import { createStrategyRunnerFeeds, type StrategyRunnerFeeds } from './strategy-runner-feeds';

const positions = [
  { symbol: 'AAPL', position: -50 },
  { symbol: 'MSFT', position: 2.5 },
];
const getPositions = vi.fn<() => Promise<AccountReply>>();
const getDailyTrades = vi.fn();
const getBars = vi.fn<() => Promise<MarketBar[]>>();
let feeds: StrategyRunnerFeeds;

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  getPositions.mockReset().mockResolvedValue({ success: true, positions } as AccountReply);
  getDailyTrades.mockReset().mockResolvedValue({ success: true, openCount: 0 });
  getBars.mockReset().mockResolvedValue([]);
  const router = { getPositions, getDailyTrades } as unknown as BrokerRouter;
  feeds = createStrategyRunnerFeeds({ barFeed: { getBars }, router });
});
afterEach(() => void vi.useRealTimers());

test('many strategies cost one look at the account in 5 s', async () => {
  const asked = ['aapl', 'MSFT', 'TSLA', ''].map((symbol) => feeds.getPosition(symbol));
  expect(await Promise.all(asked)).toEqual([-50, 2.5, 0, null]);
  vi.setSystemTime(4_999);
  await feeds.getPosition('AAPL');
  expect(getPositions).toHaveBeenCalledTimes(1);
  vi.setSystemTime(5_000);
  await feeds.getPosition('AAPL');
  expect(getPositions).toHaveBeenCalledTimes(2);
});

test.each([
  ['answers that it failed', async () => ({ success: false, error: 'Not connected' })],
  ['fails', async () => Promise.reject(new Error('Not connected'))],
])('a broker that %s is unknown, not empty, and is left alone for 5 s', async (_case, fail) => {
  getPositions.mockImplementation(fail as () => Promise<AccountReply>);
  getDailyTrades.mockImplementation(fail);
  for (const time of [0, 4_000]) {
    vi.setSystemTime(time);
    expect(await feeds.getPosition('AAPL')).toBeNull();
    await expect(feeds.getDailyTrades()).rejects.toThrow('Not connected');
  }
  expect([getPositions, getDailyTrades].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  vi.setSystemTime(6_000);
  getPositions.mockResolvedValue({ success: true, positions } as AccountReply);
  expect(await feeds.getPosition('AAPL')).toBe(-50);
});

test('a position is found under either spelling of its share class', async () => {
  const held = [{ symbol: 'BRK.B', position: 7 }];
  getPositions.mockResolvedValue({ success: true, positions: held } as AccountReply);
  expect(await feeds.getPosition('BRK-B')).toBe(7);
});

test('nothing holds a tick up', async () => {
  const silence = () => new Promise<never>(() => undefined);
  getPositions.mockImplementation(silence);
  getDailyTrades.mockImplementation(silence);
  getBars.mockImplementation(silence);
  const logged = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const request = { symbol: 'AAPL', barSize: '1 min', lookbackDays: 3, extendedHours: true };
  const answers = Promise.all([
    feeds.getPosition('AAPL'),
    feeds.getDailyTrades().catch(String),
    feeds.getBars(request),
  ]);
  await vi.advanceTimersByTimeAsync(13_000);
  expect(await answers).toEqual([
    null,
    'Error: Strategy runner broker daily trades check timed out after 3000ms',
    [],
  ]);
  expect(logged.mock.calls).toEqual([
    [
      '[StrategyRunner]',
      'bars unavailable for AAPL:',
      'Strategy runner bars timed out after 13000ms',
    ],
  ]);
  expect(getBars).toHaveBeenCalledExactlyOnceWith(request);
  expect(await feeds.getBars({ ...request, symbol: '' })).toEqual([]);
  expect(getBars).toHaveBeenCalledOnce();
});
