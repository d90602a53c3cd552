import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { codedText } from '../shared/coded-texts';
import { AppError } from '../shared/errors';
import type { MarketBar } from '../shared/market-bars';
import type { BrokerRouter } from './router';
import type { StrategyFeeds } from '../shared/python-strategy-feeds';
import { createStrategyRunnerFeeds } from './strategy-runner-feeds';

const account = { broker: 'ib', tradingMode: 'paper', success: true };
const positions = [
  { symbol: 'AAPL', position: -50 },
  { symbol: 'MSFT', position: 2.5 },
];
const reading = { account: { ...account, positions }, trades: { ...account, executions: [] } };
const readAccount = vi.fn<() => Promise<object>>();
const getBars = vi.fn<() => Promise<MarketBar[]>>();
let feeds: StrategyFeeds;

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  readAccount.mockReset().mockResolvedValue(reading);
  getBars.mockReset().mockResolvedValue([]);
  const router = { readAccount } as unknown as BrokerRouter;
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
  expect(readAccount).toHaveBeenCalledTimes(1);
  vi.setSystemTime(5_000);
  await feeds.getAccount();
  expect(readAccount).toHaveBeenCalledTimes(2);
});

test.each([
  [
    'returns an error',
    async () => ({ ...reading, trades: { success: false, error: 'Not connected' } }),
  ],
  ['rejects', async () => Promise.reject(new Error('Not connected'))],
])(
  'when the broker %s, the account read rejects and is not retried for 5 s',
  async (_case, fail) => {
    readAccount.mockImplementation(fail);
    for (const time of [0, 4_000]) {
      vi.setSystemTime(time);
      await expect(feeds.getAccount()).rejects.toThrow('Not connected');
    }
    expect(readAccount).toHaveBeenCalledTimes(1);
    vi.setSystemTime(6_000);
    readAccount.mockResolvedValue(reading);
    expect(await feeds.getAccount()).toMatchObject({ positions });
  },
);

test('without a broker, there is no account', async () => {
  readAccount.mockRejectedValue(new AppError(codedText('BROKER_NOT_SET_UP')));
  expect(await feeds.getAccount()).toBeNull();
});

test('account and bar reads time out', async () => {
  const silence = () => new Promise<never>(() => undefined);
  readAccount.mockImplementation(silence);
  getBars.mockImplementation(silence);
  const request = { symbol: 'AAPL', barSize: '1 min', lookbackDays: 3, extendedHours: true };
  const answers = Promise.all([
    feeds.getAccount().catch(String),
    feeds.getBars(request).catch(String),
  ]);
  await vi.advanceTimersByTimeAsync(13_000);
  expect(await answers).toEqual([
    'Error: Strategy runner broker account check timed out after 3000ms',
    'Error: Strategy runner bars timed out after 13000ms',
  ]);
  expect(getBars).toHaveBeenCalledExactlyOnceWith(request);
  expect(await feeds.getBars({ ...request, symbol: '' })).toEqual([]);
  expect(getBars).toHaveBeenCalledOnce();
});
