/** All that decides on a day, as plain data: it is generated, shrunk and printed. */
import fc from 'fast-check';
import type { AccountId } from '../brokers/broker';
import { happenings, type GroupWeights, type Happening } from '../happenings';
import { transfers, type Transfer } from '../happenings/holdings';
import { labStrategyDetails, type LabStrategyPlan } from '../lab/plan';
import { clientStrategies, type ClientStrategyPlan, type Direction } from '../strategies';
import { weighted } from '../variants';
import { PAIR, symbol, SYMBOLS } from './symbols';
import { STRETCH_SECONDS } from './times';

/** When the app is opened. In Eastern Time. */
const openings = [
  { date: '2026-12-28', time: '09:25' },
  { date: '2026-12-28', time: '11:00' },
  { date: '2026-12-28', time: '15:45' },
  // The market closes at 13:00.
  { date: '2026-11-27', time: '12:45' },
] as const;

/** Followed by a night, a half day with a holiday and a weekend, and a clock change. */
const evenings = [
  { date: '2026-12-28', time: '15:45' },
  { date: '2026-12-24', time: '12:45' },
  { date: '2026-10-30', time: '15:45' },
] as const;

/** When only pairs trade: into another day, and while New York's clocks change. */
const pairOpenings = [
  { date: '2026-12-26', time: '23:50' },
  { date: '2026-11-01', time: '01:50' },
  { date: '2027-03-14', time: '01:50' },
] as const;

interface Night {
  app: 'sleeps' | 'is closed' | 'is awake while shares trade';
  /** When the user comes back. In Eastern Time. */
  until: string;
}

export interface DayPlan {
  seed: number;
  /** The active one when the day begins. */
  account: AccountId;
  opening: { date: string; time: string };
  /** After each of them, the day goes on. */
  nights: Night[];
  /** In the first night. */
  split: { symbol: string; factor: number } | null;
  /** How long the user is there before a night, and after the last one. */
  stretchSeconds: number;
  windows: number;
  /** Whether the user looks at them. */
  isWatched: boolean;
  /** The simulation's, in dollars. */
  feePerShare: number;
  /** The user's daily limits on what strategies may enter by themselves. */
  limits: { trades: number; loss: number };
  /** What client strategies enter. */
  direction: Direction;
  strategies: ClientStrategyPlan[];
  /** Python strategies. They raise signals, which a person answers. */
  labStrategies: (LabStrategyPlan & { ignoreOpenPosition: boolean })[];
  happenings: Happening[];
  /** Shares that were there before. */
  held: readonly Transfer[];
}

const night = fc.record<Night>({
  app: weighted<Night['app']>(
    [10, fc.constant('sleeps')],
    [10, fc.constant('is closed')],
    // Takes half a minute of processor time.
    [1, fc.constant('is awake while shares trade')],
  ),
  until: fc.constantFrom('09:28', '10:15', '14:30'),
});

const split = fc.option(fc.record({ symbol, factor: fc.constantFrom(2, 0.1) }), { freq: 2 });

const labStrategies = (ignoreOpenPosition: fc.Arbitrary<boolean>) =>
  fc.array(fc.record({ symbol, ignoreOpenPosition, ...labStrategyDetails('1 min') }), {
    minLength: 1,
    maxLength: 3,
  });

const held = weighted<DayPlan['held']>([3, fc.constant([])], [1, fc.tuple(transfers)]);

interface DayOptions {
  account: AccountId;
  happenings: GroupWeights;
  /** How much happens. */
  lengths?: fc.ArrayConstraints;
  /** Whether client strategies run, Python strategies, or both. */
  strategies?: 'client' | 'lab' | 'both';
  hasPairs?: boolean;
  nights?: number;
  stretchSeconds?: number;
}

export function dayPlans({
  account,
  happenings: weights,
  lengths = { minLength: 8, maxLength: 30 },
  strategies = 'client',
  hasPairs = false,
  nights = 0,
  stretchSeconds = STRETCH_SECONDS,
}: DayOptions): fc.Arbitrary<DayPlan> {
  const stretches = nights + 1;
  const plans = fc.record<DayPlan>({
    seed: fc.noShrink(fc.nat()),
    account: fc.constant(account),
    opening: fc.constantFrom<DayPlan['opening'][]>(
      ...(nights > 0 ? evenings : openings),
      ...(hasPairs ? pairOpenings : []),
    ),
    nights: fc.array(night, { minLength: nights, maxLength: nights }),
    split: nights > 0 ? split : fc.constant(null),
    stretchSeconds: fc.constant(stretchSeconds),
    windows: fc.integer({ min: 1, max: 2 }),
    isWatched: fc.constantFrom(false, false, true),
    feePerShare: fc.constantFrom(0, 0.02),
    limits: fc.record({
      trades: fc.oneof(fc.integer({ min: 1, max: 8 }), fc.integer({ min: 9, max: 40 })),
      loss: fc.integer({ min: 5, max: 500 }),
    }),
    direction: fc.constantFrom('long', 'long', 'long', 'short'),
    strategies:
      strategies === 'lab'
        ? fc.constant([])
        : clientStrategies(hasPairs ? [...SYMBOLS, PAIR] : SYMBOLS, stretches),
    // Beside others, one that ignores their shares could turn the whole position around.
    labStrategies:
      strategies === 'client'
        ? fc.constant([])
        : labStrategies(strategies === 'lab' ? fc.boolean() : fc.constant(false)),
    happenings: happenings(weights, lengths, stretches * stretchSeconds),
    held: account === 'simulation' || account === 'none' ? fc.constant([]) : held,
  });
  // Lists would often be short, and numbers at their ends.
  return fc.noBias(plans.map(tradePairsAtNight));
}

function tradePairsAtNight(plan: DayPlan): DayPlan {
  if (!pairOpenings.some(({ date }) => date === plan.opening.date)) return plan;
  return { ...plan, strategies: plan.strategies.map((one) => ({ ...one, symbol: PAIR })) };
}
