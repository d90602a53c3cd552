/** Client strategies as people have them written. */
import fc from 'fast-check';
import type { ClientStrategyDocument } from '../../../app/shared/client-strategies';
import { SYMBOLS } from '../day/symbols';
import type { DayPlan } from '../day/plan';
import type { Market } from '../market/market';
import { anyOf, percents, type ValueOf, type VariantOf } from '../variants';
import { entryCondition, exitCondition, stopRules } from './conditions';
import { reportRuns } from './runs';
import { writeCode } from './write-code';

export type Direction = 'long' | 'short';

/** On which side strategies enter, and on which they close. */
export const sidesOf = { long: ['buy', 'sell'], short: ['sell', 'buy'] } as const;

const entry = fc.record({
  when: entryCondition,
  size: fc.oneof(
    fc.record({ shares: fc.integer({ min: 1, max: 40 }) }),
    fc.record({ cash: fc.integer({ min: 500, max: 5000 }) }),
  ),
  // The bracket that goes to the broker with the entry: close enough to be reached in the course of a day.
  stopPercent: percents(0.1, 1),
  targetPercent: fc.option(percents(0.1, 1)),
  /**
   * From the price to where it waits, until the condition no longer holds: for a better price, or below 0 for
   * a breakout by a stop order. Null at market.
   */
  limitPercent: fc.constantFrom<number | null>(null, null, null, 0.05, 0.2, -0.05, -0.2),
  /** Enters again each minute, until it holds this many times its size. */
  steps: fc.constantFrom(1, 1, 1, 2, 3),
});
type EntryRule = ValueOf<typeof entry>;
export type EntryTerms = Omit<EntryRule, 'when' | 'steps'>;

const exit = fc.record({
  when: exitCondition,
  /** It closes a half once, and notes that until nothing is held any more. */
  part: fc.constantFrom('half', 'all', 'all', 'half at a limit', 'all at a limit', 'all'),
});

type StopRule = keyof typeof stopRules;
const stopRuleNames = Object.keys(stopRules) as StopRule[];

/** People choose round times, so that several strategies act in the same minute. */
export const setMinute = fc.constantFrom(5, 10, 15);

const createKinds = (symbols: readonly string[], stretches: number, stretchSeconds: number) => {
  const common = {
    symbol: fc.constantFrom(...symbols),
    mode: fc.constantFrom('live', 'live', 'live', 'manual'),
  };
  return {
    /** Watches prices. The first exit whose condition holds comes before the entry. */
    rules: {
      weight: 6,
      details: {
        ...common,
        entry: fc.option(entry),
        exits: fc.array(exit, { maxLength: 3 }),
        /** How its code deletes what it has noted. */
        forgetsBy: fc.constantFrom('delete', 'undefined', 'null'),
        /** A swing strategy remembers the day before. */
        horizon: fc.constantFrom('intraday', 'swing'),
        /** Trades what the user selects, and not its own symbol. */
        followsSelection: fc.constantFrom(false, false, false, true),
      },
    },
    /** Closes its position at a set time. */
    flat: {
      weight: 3,
      details: {
        ...common,
        /** After the day's start, without a night. */
        minute: fc
          .tuple(setMinute, fc.nat({ max: stretches - 1 }))
          .map(([minute, stretch]) => minute + (stretch * stretchSeconds) / 60),
        /** How many minutes before it enters. */
        entersBefore: fc.constantFrom(null, 1, 12),
        /** Whether it was to close some minutes earlier, too. */
        hasEarlierTime: fc.boolean(),
        closes: fc.constantFrom('all', 'its own'),
      },
    },
    /** Buys on one bar and sells just that on the next one, beside whatever else is held. */
    turns: { weight: 2, details: { ...common, barMinutes: fc.constantFrom(2, 5) } },
    /** Enters once a day, and remembers that only in its state. */
    daily: {
      weight: 5,
      details: {
        ...common,
        /** From the price to where it waits. Some entries never fill. */
        limitPercent: fc.constantFrom<number | null>(null, null, 0.1, 0.3, 6),
        /** Where it wants its stop-loss then. */
        movesStop: fc.constantFrom<StopRule | null>(null, ...stopRuleNames, 'behind each minute'),
      },
    },
  };
};

export type ClientStrategyPlan = VariantOf<ReturnType<typeof createKinds>>;
export type PlanOf<Name extends ClientStrategyPlan['kind']> = ClientStrategyPlan & { kind: Name };

export const clientStrategies = (...given: Parameters<typeof createKinds>) =>
  fc.array(anyOf(createKinds(...given)), { minLength: 2, maxLength: 5 });

export const isFollowing = (plan: ClientStrategyPlan) =>
  plan.kind === 'rules' && plan.followsSelection;

/** A strategy as its user has it at some time of the day. */
export interface Version {
  plan: ClientStrategyPlan;
  name: string;
  status: 'active' | 'paused' | 'deleted';
}

/** The strategy as the server stores it. */
export function toDocument(
  id: string,
  { plan, name, status }: Version,
  day: DayPlan,
  market: Market,
): ClientStrategyDocument {
  return {
    id,
    name,
    status: status === 'active' ? status : 'paused',
    symbols: isFollowing(plan) ? [] : [plan.symbol],
    contextSymbols: [...SYMBOLS],
    horizon: plan.kind === 'rules' ? plan.horizon : 'intraday',
    code: reportRuns(id, writeCode(plan, day, market)),
    definition: {
      executionMode: plan.mode,
      initialCash: 10_000,
      trigger: { summary: 'See its code.' },
      entry: { enabled: false, summary: 'See its code.' },
      stopLoss: {
        enabled: true,
        summary: '2 % from the entry.',
        priceReference: 'percent_from_entry',
        percentOffset: -2,
      },
    },
  };
}
