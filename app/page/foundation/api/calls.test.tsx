import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ManualOrderRequest } from '../../../shared/manual-orders';
import { fetchDailyTrades, fetchPositions, tradingApi } from './index';

const answer = vi.fn<typeof fetch>();
const addresses = () =>
  answer.mock.calls.map(([address]) => (address as string).replace(location.origin, ''));

beforeEach(() => {
  vi.stubGlobal('fetch', answer.mockReset());
  answer.mockImplementation(async () => Response.json({ success: true }));
});
afterEach(() => void vi.unstubAllGlobals());

it('shares one request for the same day chart, however the symbol is spelled', async () => {
  const priority = 'background' as const;
  await Promise.all([
    tradingApi.getTradingMonitorOhlc('brk/b', '2025-03-04', { priority, barSize: '5 mins' }),
    tradingApi.getTradingMonitorOhlc(' BRK/B', '2025-03-04', { barSize: '5 mins', priority }),
    tradingApi.getTradingMonitorOhlc('BRK/B', '2025-03-04'),
  ]);
  const asked = addresses();
  expect(asked).toHaveLength(2);
  expect(asked[0]).toBe(
    '/api/trading-monitor/ohlc-data/BRK%2FB?date=2025-03-04&barSize=5+mins&duration=1+D' +
      '&testMode=false&extendedHours=false&forceRefresh=false&priority=background',
  );
});

it('returns a 400 reply for historical bars, but throws on a 500', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const range = { startDate: '2025-03-03', endDate: '2025-03-04' };
  const refusal = { success: false, error: 'Too many days.' };
  answer.mockResolvedValueOnce(Response.json(refusal, { status: 400 }));
  expect(await tradingApi.getHistoricalBarsForBacktest('A&B', range)).toEqual(refusal);
  expect(addresses()[0]).toMatch(/^\/api\/strategy-backtest\/historical-bars\/A%26B\?/);
  answer.mockResolvedValueOnce(Response.json(refusal, { status: 500 }));
  await expect(tradingApi.getHistoricalBarsForBacktest('A', range)).rejects.toThrow('500');
});

it('an order that protects shares lasts until it is cancelled, any other for a day', async () => {
  const order = {
    symbol: 'SPY',
    side: 'sell',
    quantity: 1,
    account: {},
  } as never as ManualOrderRequest;
  const account = order.account!;
  await tradingApi.submitManualOrder({ ...order, enableStopLoss: true });
  await tradingApi.submitManualOrder({ ...order, orderType: 'stop' });
  await tradingApi.postPositionExit({ ...order, account, orderType: 'stop' });
  await tradingApi.postPositionExit({ ...order, account, orderType: 'limit' });
  const terms = answer.mock.calls.map(
    ([, request]) => (JSON.parse(request!.body as string) as ManualOrderRequest).tif,
  );
  expect(terms).toEqual(['GTC', 'DAY', 'GTC', 'DAY']);
});

it('throws when a broker read fails, although the status is 200', async () => {
  answer.mockImplementation(async () => Response.json({ success: false, error: 'IB is away.' }));
  await expect(fetchPositions({ forceRefresh: true })).rejects.toThrow('IB is away.');
  answer.mockImplementation(async () => Response.json({ success: false }));
  await expect(fetchDailyTrades({ forceRefresh: true })).rejects.toThrow(
    'Broker connection is unavailable',
  );
});

it('normalizes missing account fields, and keeps zeros', async () => {
  const account = { success: true, broker: 'ib', cashBalance: 0, baseCurrency: '' };
  answer.mockImplementation(async () => Response.json(account));
  expect(await fetchPositions({ forceRefresh: true })).toMatchObject({
    ...account,
    paper: false,
    positions: [],
    netLiquidation: null,
    accountId: null,
  });
});
