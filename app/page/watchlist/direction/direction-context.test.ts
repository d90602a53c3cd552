import { expect, it, test } from 'vitest';
import type { MarketBar } from '../../../shared/market-bars';
import type { SelectedQuote } from '../types';
import { buildDirectionContext, type DirectionInput } from './direction-context';

const quote: SelectedQuote = {
  lastPrice: 102,
  previousClose: 100,
  change: 2,
  changePercent: 2,
  volume: 900,
  lastUpdate: null,
  status: 'streaming',
  provider: 'yf',
  dataMode: 'realtime',
  dataDelay: 0,
};

/** One-minute bars from 09:25 in New York, each closing a dime higher. */
const minutes = (count: number): MarketBar[] =>
  Array.from({ length: count }, (_, index) => {
    const close = 100 + index / 10;
    const date = new Date(Date.UTC(2026, 0, 5, 14, 25 + index)).toISOString();
    return { date, open: close, high: close + 1, low: close - 1, close, volume: 10 };
  });

const input: DirectionInput = {
  symbol: 'SPY',
  quote,
  chartBarSize: '5 mins',
  signalBars: minutes(60),
  lastRealtimeUpdate: '2026-01-05T15:24:30.000Z',
  sessionVolume: 600,
  now: Date.parse('2026-01-05T15:24:31Z'),
};

it('describes the selected symbol’s day', () => {
  const context = buildDirectionContext(input)!;
  expect(context).toMatchObject({
    generatedAtEt: '2026-01-05 10:24:31 ET',
    marketTimeZone: 'America/New_York (ET)',
    symbolSnapshot: { lastPrice: 102, previousClose: 100, changePercent: 2, volume: 600 },
    sessionContext: {
      phase: 'open',
      timeBucket: 'morning',
      chartBarSize: '5 mins',
      signalBarsCount: 60,
      minutesSinceOpen: 54,
      minutesUntilClose: 336,
      premarketHigh: 101.4,
      openingRange5High: 101.9,
      sessionLow: 99.5,
    },
    priceLevels: { gapPercent: 2, distanceToOpeningRange5HighPct: 0.1 },
  });
  expect(Object.keys(context.symbolSnapshot)).not.toContain('change');
});

it('contains the last 50 bars, with indicators that include earlier ones', () => {
  const [header, ...lines] = buildDirectionContext(input)!.recentBarsCsv.split('\n');
  const columns = header!.split(',');
  const filled = (name: string) =>
    lines.findIndex((line) => line.split(',')[columns.indexOf(name)] !== '');
  expect(columns).toHaveLength(18);
  expect(lines).toHaveLength(50);
  expect(lines[0]).toMatch(/^2026-01-05 09:35:00 ET,101\.0000,102\.0000,100\.0000,101\.0000,10,/);
  expect(['ema9', 'rsi14', 'atr14', 'ema20', 'volume_ratio20', 'ema50'].map(filled)).toEqual([
    0, 4, 4, 9, 9, 39,
  ]);
});

test.each([
  ['the last bar’s close without a quote', { lastPrice: null }, {}, { lastPrice: 105.9 }],
  ['no bar’s volume while the chart changes', {}, { sessionVolume: null }, { volume: null }],
  ['the quote alone before the first bar', {}, { signalBars: [] }, { lastPrice: 102 }],
])('uses %s', (_case, quoteFields, fields, snapshot) => {
  const context = buildDirectionContext({
    ...input,
    ...fields,
    quote: { ...quote, ...quoteFields },
  });
  expect(context!.symbolSnapshot).toMatchObject(snapshot);
});

it('derives the time of day from the clock, but the market phase only from a price', () => {
  const silent = { ...input, lastRealtimeUpdate: null, now: Date.parse('2026-01-05T14:33:00Z') };
  const { sessionContext } = buildDirectionContext(silent)!;
  expect(sessionContext).toMatchObject({ phase: 'intraday', timeBucket: 'opening_5m' });
  expect(buildDirectionContext({ ...input, symbol: null })).toBeNull();
});
