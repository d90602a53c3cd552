/** Client strategies as people have them written. */
import fc, { type Arbitrary } from 'fast-check';
import type { ClientStrategyDocument } from '../../../app/shared/client-strategies';
import { SYMBOLS } from '../day/symbols';
import { STRETCH_SECONDS } from '../day/times';
import { anyOf, percents, weighted, type VariantOf } from '../variants';
import { entryConditions, exitConditions } from './conditions';
import { writeCode } from './write-code';

export type Direction = 'long' | 'short';

/** On which side strategies enter, and on which they close. */
export const sidesOf = { long: ['buy', 'sell'], short: ['sell', 'buy'] } as const;

interface CommonPlan {
  symbol: string;
  mode: 'live' | 'manual';
}

export interface EntryTerms {
  size: { shares: number } | { cash: number };
  /** The bracket that goes to the broker with the entry. */
  stopPercent: number;
  targetPercent: number | null;
  /** From the price to where it waits, until the condition no longer holds. Null at market. */
  limitPercent: number | null;
}

export interface EntryRule extends EntryTerms {
  when: VariantOf<typeof entryConditions>;
  /** Enters again each minute, until it holds this many times its size. */
  steps: number;
}

export interface ExitRule {
  when: VariantOf<typeof exitConditions>;
  /** It closes a half once, and notes that until nothing is held any more. */
  part: 'half' | 'all';
}

/** Watches prices. The first exit whose condition holds comes before the entry. */
export interface RulesPlan extends CommonPlan {
  kind: 'rules';
  entry: EntryRule | null;
  exits: ExitRule[];
  /** How its code deletes what it has noted. */
  forgetsBy: 'delete' | 'undefined' | 'null';
  /** A swing strategy remembers the day before. */
  horizon: 'intraday' | 'swing';
  /** Trades what the user selects, and not its own symbol. */
  followsSelection: boolean;
}

/** Closes its position at a set time. */
export interface FlatPlan extends CommonPlan {
  kind: 'flat';
  /** Minutes after the day's start, without a night. */
  minute: number;
  /** Enters a minute before. */
  entersBefore: boolean;
}

/** Buys on one bar and sells just that on the next one, beside whatever else is held. */
export interface TurnsPlan extends CommonPlan {
  kind: 'turns';
  barMinutes: number;
}

export type ClientStrategyPlan = RulesPlan | FlatPlan | TurnsPlan;

export const isFollowing = (plan: ClientStrategyPlan) =>
  plan.kind === 'rules' && plan.followsSelection;

const entry = fc.record<EntryRule>({
  when: anyOf(entryConditions),
  size: fc.oneof(
    fc.record({ shares: fc.integer({ min: 1, max: 40 }) }),
    fc.record({ cash: fc.integer({ min: 500, max: 5000 }) }),
  ),
  // Close enough to be reached in the course of a day.
  stopPercent: percents(0.1, 1),
  targetPercent: fc.option(percents(0.1, 1)),
  limitPercent: fc.constantFrom(null, null, null, 0.05, 0.2),
  steps: fc.constantFrom(1, 1, 1, 2, 3),
});

export function clientStrategies(
  symbols: readonly string[],
  stretches: number,
): Arbitrary<ClientStrategyPlan[]> {
  const common = {
    symbol: fc.constantFrom(...symbols),
    mode: fc.constantFrom<CommonPlan['mode']>('live', 'live', 'live', 'manual'),
  };
  const rules = (hasEntry: boolean) =>
    fc.record<RulesPlan>({
      kind: fc.constant('rules'),
      ...common,
      entry: hasEntry ? entry : fc.constant(null),
      exits: fc.array(
        fc.record<ExitRule>({
          when: anyOf(exitConditions),
          part: fc.constantFrom('half', 'all', 'all'),
        }),
        { minLength: hasEntry ? 0 : 1, maxLength: 3 },
      ),
      forgetsBy: fc.constantFrom('delete', 'undefined', 'null'),
      horizon: fc.constantFrom('intraday', 'swing'),
      followsSelection: fc.constantFrom(false, false, false, true),
    });
  const flat = fc.record<FlatPlan>({
    kind: fc.constant('flat'),
    ...common,
    // People choose round times, so that several strategies act in the same minute.
    minute: fc
      .tuple(fc.constantFrom(5, 10, 15), fc.nat({ max: stretches - 1 }))
      .map(([minute, stretch]) => minute + (stretch * STRETCH_SECONDS) / 60),
    entersBefore: fc.boolean(),
  });
  const turns = fc.record<TurnsPlan>({
    kind: fc.constant('turns'),
    ...common,
    barMinutes: fc.constantFrom(2, 5),
  });
  const others = weighted<ClientStrategyPlan>(
    [5, rules(true)],
    [1, rules(false)],
    [3, flat],
    [2, turns],
  );
  return fc
    .tuple(rules(true), fc.array(others, { minLength: 1, maxLength: 4 }))
    .map(([first, rest]) => [first, ...rest]);
}

export interface StrategyDay {
  startPrices: Record<string, number>;
  startTime: number;
  /** Returns the time of a second of the plan. */
  timeOf: (second: number) => number;
  direction: Direction;
}

/** The strategy as the server stores it. */
export function toDocument(
  plan: ClientStrategyPlan,
  id: string,
  day: StrategyDay,
): ClientStrategyDocument {
  const time = new Date(day.startTime).toISOString();
  // Whoever sells what was bought before midnight has to remember it.
  const horizon = plan.kind === 'turns' ? 'swing' : 'intraday';
  return {
    id,
    name: id,
    status: 'active',
    symbols: isFollowing(plan) ? [] : [plan.symbol],
    contextSymbols: [...SYMBOLS],
    horizon: plan.kind === 'rules' ? plan.horizon : horizon,
    code: writeCode(plan, day),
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
    createdAt: time,
    updatedAt: time,
    version: 1,
  };
}
