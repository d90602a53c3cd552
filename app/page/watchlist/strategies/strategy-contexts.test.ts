import { beforeEach, expect, it, test, vi } from 'vitest';
import type { MarketBar } from '../../../shared/market-bars';
import { normalizeDailyTradesResponse, normalizePositionsResponse } from '../../foundation/api';
import { makeMatch } from '../../strategy-engine/make-match';
import { createDesk, type Desk } from '../desk/desk';
import { createWatchlistItem } from '../list/items';
import { describeExecution, describeMatch } from './signal-events';
import { buildSymbolContext, describeQuote } from './symbol-contexts';

const minute = (time: string, close: number): MarketBar => ({
  date: `2026-03-02T${time}:00.000Z`,
  open: close,
  high: close,
  low: close,
  close,
  volume: 5,
});
const at = (time: string) => `2026-03-02T${time}.000Z`;

const row = createWatchlistItem('SPY', {
  lastPrice: 101,
  previousClose: 100,
  change: 1,
  changePercent: 1,
  lastUpdate: at('15:00:40'),
  realtimeSource: 'tick',
  status: 'streaming',
});
const ofRow = { lastPrice: 101, changePercent: 1, lastUpdate: at('15:00:40'), status: 'streaming' };
const ofBar = { lastPrice: 104, lastUpdate: at('15:01:00'), status: 'streaming' };

test.each([
  ['a live row speaks', row, minute('15:01', 104), ofRow],
  [
    'a row that rests while nobody looks is overtaken by the bars',
    { ...row, status: 'idle' as const },
    minute('15:01', 104),
    { ...ofBar, previousClose: 100, change: 4, changePercent: 4, realtimeSource: 'bar' },
  ],
  [
    'a row that has only just come to rest is not',
    { ...row, status: 'idle' as const },
    minute('14:59', 104),
    { ...ofRow, status: 'idle' },
  ],
  ['a symbol off the list', undefined, minute('15:01', 104), { ...ofBar, previousClose: null }],
  ['nothing known', undefined, undefined, { lastPrice: null, status: 'idle' }],
])('%s', (_case, item, bar, expected) => {
  expect(describeQuote(item, bar)).toMatchObject(expected);
});

const held = { symbol: 'AAPL', position: 7 };
const account = normalizePositionsResponse({ success: true, positions: [held] } as never);
const trades = normalizeDailyTradesResponse({ success: true } as never);

let desk: Desk;
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => '["SPY","AAPL"]', setItem: () => undefined });
  desk = createDesk();
});

it('judges a symbol only by its own minutes, and by an account that is known', () => {
  const build = (symbol: string) => buildSymbolContext(desk, 'strategyBars', symbol, ['SPY']);
  const days = [minute('05:00', 1), minute('06:00', 2)];
  desk.strategies.set({
    signalBars: [minute('15:00', 101)],
    strategyBars: { AAPL: { '1 day': days, '1 min': [] }, SPY: { '1 day': days } },
  });
  desk.broker.set({ trades });
  expect(build('SPY')).toBeNull();
  desk.broker.set({ account });
  expect(build('SPY')).toMatchObject({ price: 101, position: null, openOrders: [] });
  expect(build('AAPL')).toBeNull();

  desk.strategies.set(({ strategyBars }) => ({
    strategyBars: { ...strategyBars, AAPL: { '1 min': [minute('15:00', 55)], '1 day': days } },
  }));
  const context = build('AAPL')!;
  expect(context).toMatchObject({ price: 55, position: { position: 7 } });
  expect(context.symbols['SPY']).toMatchObject({ price: 101, latestBar: { close: 101 } });
  expect(context.barSeries['1 day']).toHaveLength(2);
});

it('goes on without an account that can’t be read, and says so to strategies', () => {
  desk.strategies.set({ signalBars: [minute('15:00', 101)] });
  desk.broker.set({ accountFailures: { count: 1, since: 0 }, tradesError: 'No answer' });
  expect(buildSymbolContext(desk, 'strategyBars', 'SPY')).toMatchObject({
    openOrders: null,
    account: { buyingPower: null },
  });
});

it('tells the log of a match by its actions, alerts first, or of the match itself', () => {
  const match = makeMatch({
    levels: { entry: 100, stop: 95 },
    actions: [
      { type: 'signal', summary: 'Out', signal: 'short' },
      { type: 'order', summary: 'Sell 5' },
      { type: 'alert', summary: '' },
    ],
  });
  const common = { entry: 100, stop: 95, source: 'CLIENT_STRATEGY', strategyId: 's1' };
  const { evaluationKey } = match;
  expect(describeMatch(match)).toMatchObject([
    [
      'AAPL',
      'LONG',
      'STRATEGY_ALERT',
      {
        ...common,
        summary: 'Crossed above VWAP.',
        dedupeKey: `s1:AAPL:${evaluationKey}:STRATEGY_ALERT:0`,
      },
    ],
    [
      'AAPL',
      'SHORT',
      'STRATEGY_SIGNAL',
      { ...common, summary: 'Out', dedupeKey: `s1:AAPL:${evaluationKey}:STRATEGY_SIGNAL:1` },
    ],
  ]);
  expect(describeMatch(makeMatch())).toMatchObject([['AAPL', 'LONG', 'STRATEGY_SIGNAL', {}]]);
  expect(describeMatch(makeMatch({ isMatched: false }))).toEqual([]);
});

test.each([
  ['pending_manual', 'Manual approval required: SELL 10 AAPL.'],
  ['live_submitted', 'Live order submitted: SELL 10 AAPL. No answer'],
  ['error', 'No answer'],
] as const)('tells the log of an order that is %s', (status, summary) => {
  const payload = { side: 'sell', quantity: 10, stopPrice: 90, capturedPrice: 95 };
  const record = { id: 'r', symbol: 'AAPL', status, payload, error: 'No answer' };
  expect(describeExecution(record as never, 99)).toMatchObject([
    'AAPL',
    'SHORT',
    'STRATEGY_ALERT',
    { entry: 90, vwap: 99, summary, dedupeKey: `strategy-execution:r:${status}` },
  ]);
});
