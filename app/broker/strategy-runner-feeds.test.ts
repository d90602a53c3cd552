import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AccountReply } from '../shared/broker-records';
import type { MarketBar } from '../shared/market-bars';
import type { BrokerRouter } from './router';
import { createStrategyRunnerFeeds, type StrategyRunnerFeeds } from './strategy-runner-feeds';

const account = { broker: 'ib', tradingMode: 'paper', success: true };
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
  getPositions.mockReset().mockResolvedValue({ ...account, positions } as AccountReply);
  getDailyTrades.mockReset().mockResolvedValue({ ...account, executions: [] });
  getBars.mockReset().mockResolvedValue([]);
  const router = { getPositions, getDailyTrades } as unknown as BrokerRouter;
  feeds = createStrategyRunnerFeeds({ barFeed: { getBars }, router });
});
afterEach(() => void vi.useRealTimers());

test('concurrent and repeated account reads share one broker request for 5 s', async () => {
  expect(await Promise.all([feeds.getAccount(), feeds.getAccount()])).toMatchObject([
    { positions, trades: { executions: [] } },
    {},
  ]);
  vi.setSystemTime(4_999);
  await feeds.getAccount();
  expect(getPositions).toHaveBeenCalledTimes(1);
  vi.setSystemTime(5_000);
  await feeds.getAccount();
  expect(getPositions).toHaveBeenCalledTimes(2);
});

test('positions are read again when they lag behind a new fill', async () => {
  await feeds.getAccount();
  vi.setSystemTime(5_000);
  getDailyTrades.mockResolvedValue({ ...account, executions: [{ execId: '1', quantity: 9 }] });
  const reading = feeds.getAccount();
  await vi.advanceTimersByTimeAsync(2_000);
  const filled = [{ symbol: 'TSLA', position: 9 }];
  getPositions.mockResolvedValue({ ...account, positions: filled } as AccountReply);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await reading).toMatchObject({ positions: filled });
});

test.each([
  ['returns an error', async () => ({ success: false, error: 'Not connected' })],
  ['rejects', async () => Promise.reject(new Error('Not connected'))],
])(
  'when the broker %s, the account read rejects and is not retried for 5 s',
  async (_case, fail) => {
    getPositions.mockImplementation(fail as () => Promise<AccountReply>);
    for (const time of [0, 4_000]) {
      vi.setSystemTime(time);
      await expect(feeds.getAccount()).rejects.toThrow('Not connected');
    }
    expect(getPositions).toHaveBeenCalledTimes(1);
    vi.setSystemTime(6_000);
    getPositions.mockResolvedValue({ ...account, positions } as AccountReply);
    expect(await feeds.getAccount()).toMatchObject({ positions });
  },
);

test('account and bar reads time out', async () => {
  const silence = () => new Promise<never>(() => undefined);
  getPositions.mockImplementation(silence);
  getBars.mockImplementation(silence);
  const logged = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const request = { symbol: 'AAPL', barSize: '1 min', lookbackDays: 3, extendedHours: true };
  const answers = Promise.all([feeds.getAccount().catch(String), feeds.getBars(request)]);
  await vi.advanceTimersByTimeAsync(13_000);
  expect(await answers).toEqual([
    'Error: Strategy runner broker position check timed out after 3000ms',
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
