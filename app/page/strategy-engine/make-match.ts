/** Test fixture: a strategy's match on a symbol, as the engine returns it. */
import type { AccountSnapshot, BrokerOrder, BrokerPosition } from '../../shared/broker-records';
import type {
  ClientStrategyDefinition,
  ClientStrategyDocument,
} from '../../shared/client-strategies';
import type {
  ClientStrategyEvaluation,
  StrategyAction,
  StrategySignalDirection,
} from '../../shared/strategy-evaluations';
import type { StrategyAccount } from '../../shared/strategy-executions';
import { buildStrategyContext } from './context/build-context';

/**
 * What a test may set; `makeMatch` fills in the rest. A default replaces only what is undefined,
 * so an explicit null for the price, the average cost or the signal is kept.
 */
export interface Match {
  symbol?: string;
  /**
   * Null means no price at all: the context then gets neither a last price nor any signal bars.
   */
  price?: number | null;
  account?: StrategyAccount;
  /** The symbol's position in shares. */
  position?: number;
  /**
   * Has an effect only together with `position`, as there is no position record without it.
   */
  averageCost?: number | null;
  /** The symbol's open orders. */
  openOrders?: Partial<BrokerOrder>[];
  /** ISO 8601: when the strategy was evaluated. */
  time?: string;
  /**
   * Laid over the default document last, so a `definition` in here wins over the separate field
   * below.
   */
  strategy?: Partial<ClientStrategyDocument>;
  definition?: ClientStrategyDefinition;
  /** Part of the evaluation's result. */
  levels?: { entry?: number; stop?: number; target?: number };
  signal?: StrategySignalDirection | null;
  actions?: StrategyAction[];
  isMatched?: boolean;
  isLate?: boolean;
  /** Whether the strategy has noted that it has asked. */
  asksOnce?: boolean;
}

/**
 * Also spread into the portfolio snapshot, so the context's account and its funds belong together.
 */
export const paperAccount: StrategyAccount = {
  broker: 'ib',
  brokerLabel: 'Interactive Brokers',
  tradingMode: 'paper',
};

/** Buys 10 shares, and has everything that the safety report requires. */
export const completeDefinition: ClientStrategyDefinition = {
  executionMode: 'live',
  initialCash: 1000,
  trigger: { summary: 'Price crosses above VWAP.' },
  entry: { enabled: true, summary: 'Buy 10.', side: 'buy', orderType: 'market', quantity: 10 },
  stopLoss: {
    enabled: true,
    summary: '2% below.',
    priceReference: 'percent_from_entry',
    percentOffset: -2,
  },
};

/** By default the account has funds and the price is live. */
export function makeMatch({
  symbol = 'AAPL',
  price = 100,
  account = paperAccount,
  position,
  averageCost = 100,
  openOrders = [],
  time = '2026-03-02T15:01:00.000Z',
  strategy,
  definition = completeDefinition,
  levels = {},
  signal = 'long',
  actions = [],
  isMatched = true,
  isLate,
  asksOnce,
}: Match = {}): ClientStrategyEvaluation {
  // Stays the same whatever the price is: a match with a price of 250 still has a bar that closes
  // at 100. Only its date follows `time`.
  const bar = { date: time, open: 99, high: 101, low: 98, close: 100, volume: 5000 };
  // The time of evaluation, of the last price and of the bar is the same, so the price is fresh by
  // default. A position of 0 still makes a record with no shares, whereas leaving it out makes the
  // position null.
  const context = buildStrategyContext({
    now: time,
    symbol,
    chartBarSize: '1 min',
    signalBars: price === null ? [] : [bar],
    watchItem: { lastPrice: price, lastUpdate: time, status: 'streaming', realtimeSource: 'tick' },
    position: position === undefined ? null : ({ symbol, position, averageCost } as BrokerPosition),
    openOrders: openOrders as BrokerOrder[],
    portfolioSnapshot: {
      ...account,
      buyingPower: 50_000,
      netLiquidation: 60_000,
    } as AccountSnapshot,
  });
  // Fails at once in the test that is set up wrongly, and lets the code below rely on a context.
  if (!context) throw new Error('A match needs a symbol.');
  const document: ClientStrategyDocument = {
    id: 's1',
    name: 'Bounce',
    status: 'active',
    code: 'module.exports = {}',
    definition,
    ...strategy,
  };
  // The levels are spread into the result itself, where entry, stop and target are top-level
  // fields. Without any, these fields are missing rather than null.
  const result = {
    matched: isMatched,
    title: 'Bounce',
    summary: 'Crossed above VWAP.',
    signal,
    actions,
    stateUpdates: {},
    ...levels,
  };
  // The keys are derived from the inputs, so they change with them: by default the state key is
  // `s1:AAPL`, and a `strategy` with the id `s2` makes it `s2:AAPL`. Two matches of one strategy
  // and symbol at different times share the state key but not the evaluation key.
  return {
    strategy: document,
    context,
    timing: { cadence: 'bar_close', barSize: '1 min', triggerTimes: [] },
    report: { ok: true, durationMs: 1, result, logs: [], nextState: {}, isLate, asksOnce },
    compilationError: null,
    waitsFor: null,
    waitsSince: null,
    lateRun: null,
    lastEvaluatedAt: time,
    evaluationKey: `bar_close|1 min|${time}`,
    stateKey: `${document.id}:${symbol}`,
    consoleEvents: [],
    isExitOnly: false,
    newRules: null,
    split: null,
  };
}
