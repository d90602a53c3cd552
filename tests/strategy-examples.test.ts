/** Runs the examples of the strategy contract over whole days, and compares their orders. */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import type { AccountSnapshot, BrokerPosition } from '../app/shared/broker-records';
import type { ClientStrategyDocument } from '../app/shared/client-strategies';
import type { MarketBar } from '../app/shared/market-bars';
import { etTimeOf } from '../app/shared/market-time';
import { buildStrategyContext } from '../app/page/strategy-engine/context/build-context';
import { createEvaluationEngine } from '../app/page/strategy-engine/evaluation/engine';
import { createStateMemory } from '../app/page/strategy-engine/memory/state-memory';
import { buildStrategyOrder } from '../app/page/strategy-engine/orders/build-order';
import { planStrategies } from '../app/page/strategy-engine/plan-strategies';
import { makePriceHistory, type TradingDay } from './helpers/price-history';

const contract = readFileSync(
  path.resolve(import.meta.dirname, '../app/knowledge/client-strategies.md'),
  'utf8',
);
const examples = [...contract.matchAll(/^\*\*\d+\. (.+?)\*\*.*?^```js\n(.*?)^```/gms)].map(
  ([, title = '', code = '']) => ({ title, code }),
);

const history = {
  gap: makePriceHistory({
    date: '2026-03-02', // A Monday.
    opensAt: 2.6,
    movesTo: [3.4, -1.5, -3.2, 1.5],
    hasPremarket: true,
    afterHours: 6,
  }),
  'half day': makePriceHistory({
    date: '2026-11-27',
    opensAt: 0.2,
    movesTo: [1.8, 3.9, 0.9],
    hasPremarket: true,
    afterHours: -7,
  }),
  'no premarket': makePriceHistory({
    date: '2026-03-10',
    opensAt: -0.5,
    movesTo: [-4, -1.2, 1.6, 2.4],
    hasPremarket: false,
    afterHours: 5,
  }),
};
type DayName = keyof typeof history;
/** SPY falls on every day. */
const spy = { price: 500, previousClose: 505 };

const clocks = new Map<string, string>();

/** HH:MM. Cached, since each bar is asked for hundreds of times. */
function clockOf({ date }: MarketBar): string {
  const clock = clocks.get(date) ?? etTimeOf(date)!.slice(0, 5);
  clocks.set(date, clock);
  return clock;
}

function join(bars: MarketBar[]): MarketBar {
  return {
    ...bars[0]!,
    high: Math.max(...bars.map(({ high }) => high)),
    low: Math.min(...bars.map(({ low }) => low)),
    close: bars.at(-1)!.close,
  };
}

/** Joins minutes to 15-minute bars. */
function joinQuarters(minutes: MarketBar[]): MarketBar[] {
  const quarters: MarketBar[][] = [];
  for (const bar of minutes) {
    if (Number(clockOf(bar).slice(3)) % 15 === 0) quarters.push([]);
    quarters.at(-1)!.push(bar);
  }
  return quarters.map(join);
}

/** A bar as it is at its first price. */
const begin = (bar: MarketBar): MarketBar => ({
  ...bar,
  high: bar.open,
  low: bar.open,
  close: bar.open,
});

interface Play {
  code: string;
  days: TradingDay[];
  /** Shares held in the morning, at the last close. */
  held: number;
  /** HH:MM: when a stop-loss sells what the strategy has bought. */
  stoppedAt?: string;
  /** HH:MM: between these, the app is closed or the computer asleep. */
  away?: [from: string, until: string];
}

const ownShares = {
  strategyId: 'strategy:example',
  symbol: 'AAPL',
  averageCost: 100,
  openedAt: '',
};

/**
 * Plays the last day to a strategy, with two prices a minute, and fills its orders at once. The page
 * is reloaded every hour. Returns orders such as "10:05 buy 10".
 */
function play({ code, days, held, stoppedAt, away: [from, until] = ['', ''] }: Play): string[] {
  const { minutes, regular, previousClose } = days.at(-1)!;
  const regularStarts = new Set(regular.map(({ date }) => date));
  const before = days.slice(0, -1);
  const earlierDays = before.map((day) => join(day.regular));
  const earlierQuarters = joinQuarters(before.slice(-8).flatMap((day) => day.minutes));
  const stored = new Map<string, string>();
  const storage = {
    list: () => [...stored.keys()],
    read: (key: string) => stored.get(key) ?? null,
    write: (key: string, text: string) => void stored.set(key, text),
    remove: (key: string) => void stored.delete(key),
  };
  const strategy: ClientStrategyDocument = {
    id: 'example',
    status: 'active',
    symbols: ['AAPL'],
    contextSymbols: ['SPY'],
    code,
    definition: { executionMode: 'live' },
  };
  const plans = planStrategies([strategy]);
  /** What a reloaded page begins with. */
  const openPage = () => createEvaluationEngine(undefined, { memory: createStateMemory(storage) });
  let evaluate = openPage();
  /** What the strategy itself holds. */
  let own = 0;
  const orders: string[] = [];
  const handled = new Set<string>();

  function see(bars: MarketBar[], secondsIntoBar: number): void {
    const bar = bars.at(-1)!;
    const now = new Date(Date.parse(bar.date) + secondsIntoBar * 1000).toISOString();
    const session = bars.filter(({ date }) => regularStarts.has(date));
    const barSeries = {
      '1 min': bars,
      '15 mins': [...earlierQuarters, ...joinQuarters(bars)],
      '1 day': session.length > 0 ? [...earlierDays, join(session)] : earlierDays,
    };
    const context = buildStrategyContext({
      symbol: 'AAPL',
      now,
      chartBarSize: '1 min',
      signalBars: bars,
      barSeries,
      watchItem: { lastPrice: bar.close, previousClose, lastUpdate: now, status: 'streaming' },
      contextSymbols: {
        SPY: {
          signalBars: [bar],
          barSeries,
          watchItem: { lastPrice: spy.price, previousClose: spy.previousClose },
        },
      },
      position:
        held + own
          ? ({ symbol: 'AAPL', position: held + own, averageCost: previousClose } as BrokerPosition)
          : null,
      strategyShares: own ? [{ ...ownShares, shares: own }] : [],
      openOrders: [],
      portfolioSnapshot: { broker: 'alpaca', tradingMode: 'paper' } as AccountSnapshot,
      skipCsv: true,
    })!;
    const [run] = evaluate({ contexts: [context], plans });
    expect([run?.compilationError, run?.waitsFor, run?.report?.error]).toEqual([
      null,
      null,
      undefined,
    ]);
    if (!run?.report?.result.matched || handled.has(run.evaluationKey)) return;
    // As in the execution log, which outlasts a reload, too.
    handled.add(run.evaluationKey);
    const order = buildStrategyOrder(run, 'key').intent;
    if (!order || (run.report.isLate && order.intent !== 'exit')) return;
    own += order.side === 'buy' ? order.quantity : -order.quantity;
    orders.push(`${clockOf(bar)} ${order.side} ${order.quantity}`);
  }

  minutes.forEach((bar, index) => {
    const clock = clockOf(bar);
    if (clock === stoppedAt) own = 0;
    if (clock >= from && clock < until) return;
    if (clock.endsWith(':20')) evaluate = openPage();
    const complete = minutes.slice(0, index);
    see([...complete, begin(bar)], 0);
    see([...complete, bar], 59);
  });
  return orders;
}

interface Moment {
  clock: string;
  price: number;
  /** The minutes before the current one. */
  complete: MarketBar[];
}

/**
 * The start of each minute, and all prices, of the same regular session. For a calculation of its
 * own, which uses nothing of the engine.
 */
function describeDay(days: TradingDay[]) {
  const { minutes, regular, previousClose } = days.at(-1)!;
  const begins = regular.map((bar): Moment => {
    return {
      clock: clockOf(bar),
      price: bar.open,
      complete: minutes.slice(0, minutes.indexOf(bar)),
    };
  });
  const prices = regular.flatMap((bar, index): Moment[] => {
    return [begins[index]!, { ...begins[index]!, price: bar.close }];
  });
  return { days, regular, previousClose, begins, prices };
}
type Day = ReturnType<typeof describeDay>;

/** Wilder's RSI. */
function rsiOf(closes: number[]): number {
  let [gain, loss] = [0, 0];
  closes.slice(1).forEach((close, index) => {
    const change = close - closes[index]!;
    const weight = Math.min(index + 1, 14);
    gain += (Math.max(change, 0) - gain) / weight;
    loss += (Math.max(-change, 0) - loss) / weight;
  });
  return 100 - 100 / (1 + gain / loss);
}

function tradeRsi({ days, begins }: Day): string[] {
  const earlier = days.slice(-9, -1).flatMap(({ minutes }) => minutes);
  const quarters = begins
    .filter(({ clock }) => Number(clock.slice(3)) % 15 === 0)
    .map(({ clock, complete }) => {
      const closes = joinQuarters([...earlier, ...complete]).map(({ close }) => close);
      return { clock, rsi: rsiOf(closes) };
    });
  const bought = quarters.find(({ rsi }) => rsi < 30);
  const sold = bought && quarters.find(({ clock, rsi }) => clock > bought.clock && rsi > 60);
  return [bought && `${bought.clock} buy 20`, sold && `${sold.clock} sell 20`].filter(
    (order) => order !== undefined,
  );
}

const write = (moment: Moment | undefined, order: string) =>
  moment ? [`${moment.clock} ${order}`] : [];

/** What each example's sentence means. Those that only sell begin with 100 shares. */
const meanings: { held?: number; trade: (day: Day) => string[] }[] = [
  {
    trade({ regular, begins }) {
      const high = Math.max(...regular.slice(0, 15).map((bar) => bar.high));
      const breakout = begins.find(
        ({ clock, complete }) => clock > '09:45' && complete.at(-1)!.close > high,
      );
      return write(breakout, 'buy 10');
    },
  },
  { trade: tradeRsi },
  {
    held: 100,
    trade({ prices }) {
      let high = 0;
      const fall = prices.find(({ price }) => {
        high = Math.max(high, price);
        return price <= high * 0.98;
      });
      return write(fall, 'sell 100');
    },
  },
  {
    trade: ({ begins, previousClose }) =>
      write(
        begins.find(({ price }) => price > previousClose * 1.01),
        'buy 5',
      ),
  },
  {
    held: 100,
    trade: ({ prices, previousClose }) =>
      write(
        prices.find(({ price }) => price >= previousClose * 1.03),
        'sell 50',
      ),
  },
  {
    trade({ days, begins }) {
      const closes = days.slice(-21, -1).map(({ regular }) => regular.at(-1)!.close);
      const average = closes.reduce((sum, close) => sum + close, 0) / 20;
      return write(
        begins.find(({ clock, price }) => clock >= '10:00' && price < average),
        'buy 10',
      );
    },
  },
  {
    trade({ begins, previousClose }) {
      if (begins[0]!.price < previousClose * 1.02) return [];
      const isClosed = ({ clock, price }: Moment) => clock > '09:35' && price <= previousClose;
      return ['09:35 sell 10', ...write(begins.find(isClosed) ?? begins.at(-5), 'buy 10')];
    },
  },
  {
    trade({ begins }) {
      const sale = begins.find(({ clock }) => clock === '14:30') ?? begins.at(-5);
      return ['10:30 buy 10', ...write(sale, 'sell 10')];
    },
  },
  {
    trade({ regular, begins }) {
      const isMonday = new Date(regular[0]!.date).getUTCDay() === 1;
      const { price } = begins.find(({ clock }) => clock === '10:00')!;
      return isMonday ? [`10:00 buy ${Math.floor(500 / price)}`] : [];
    },
  },
  {
    held: 100,
    trade({ days, prices }) {
      const low = Math.min(...days.at(-2)!.regular.map((bar) => bar.low));
      return write(
        prices.find(({ price }) => price < low),
        'sell 100',
      );
    },
  },
  { held: 100, trade: ({ begins }) => write(begins.at(-5), 'sell 100') },
];

test('each example of the contract is played', () => {
  expect(examples).toHaveLength(meanings.length);
});

test.each(examples.map((example, index) => ({ ...example, ...meanings[index]! })))(
  '$title',
  ({ code, held = 0, trade }) => {
    const days = Object.keys(history) as DayName[];
    const wanted = days.map((name) => [name, trade(describeDay(history[name]))]);
    // Otherwise this would test nothing.
    expect(wanted.flat(2).length).toBeGreaterThan(days.length);
    const traded = days.map((name) => [name, play({ code, days: history[name], held })]);
    expect(traded).toEqual(wanted);
  },
);

test('a strategy sells its own shares, and not those of the user', () => {
  const [, rsi, , , , , short] = examples.map(({ code }) => code);
  const days = history['no premarket'];
  const [bought, sold] = tradeRsi(describeDay(days));
  expect([bought, sold]).toEqual([expect.stringContaining('buy'), expect.stringContaining('sell')]);
  expect(play({ code: rsi!, days, held: 100, stoppedAt: '12:00' })).toEqual([bought]);
  expect(play({ code: short!, days: history.gap, held: 100 })).toEqual([]);
});

describe('"buy at 10:30, sell at 14:30"', () => {
  const { code } = examples.find(({ title }) => title.startsWith('Buy 10 at 10:30'))!;
  test.each<[string, DayName, Partial<Play>, string[]]>([
    ['buys none after a stop-loss', 'gap', { stoppedAt: '12:00' }, ['10:30 buy 10']],
    [
      'sells late after a sleep',
      'gap',
      { away: ['12:00', '15:10'] },
      ['10:30 buy 10', '15:10 sell 10'],
    ],
    ['does nothing if the app is opened late', 'gap', { away: ['', '11:00'] }, []],
    ['sells before an early close', 'half day', {}, ['10:30 buy 10', '12:55 sell 10']],
  ])('%s, and leaves the user their shares', (_, day, changes, orders) => {
    for (const held of [0, 100])
      expect(play({ code, days: history[day], held, ...changes })).toEqual(orders);
  });
});
