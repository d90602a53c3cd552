/** All that decides on a day, as plain data: it is generated, shrunk and printed. */
import fc from 'fast-check';
import type { StrategyDeploymentRequest } from '../../../app/shared/python-strategies';
import type { AccountId } from '../brokers/broker';
import { happenings, type GroupWeights, type Happening } from '../happenings';
import { transfers } from '../happenings/site';
import { labStrategyDetails } from '../lab/plan';
import { clientStrategies, type Direction } from '../strategies';
import type { ValuesOf } from '../variants';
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

const night = fc.record({
  app: fc.constantFrom('sleeps', 'sleeps', 'is closed', 'is closed', 'wakes up at times'),
  /** How many seconds earlier it begins: right before the time at which strategies close. */
  secondsEarly: fc.constantFrom<number>(0, 310, 610),
  /** How many trading days later the user comes back, and when. In Eastern Time. */
  days: fc.constantFrom<number>(1, 1, 3),
  until: fc.constantFrom<string>('09:28', '10:20', '14:30'),
});

const split = fc.option(fc.record({ symbol, factor: fc.constantFrom(2, 0.1) }), { freq: 2 });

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

const createDetails = ({
  account,
  strategies = 'client',
  hasPairs = false,
  nights = 0,
  stretchSeconds = STRETCH_SECONDS,
}: DayOptions) => ({
  seed: fc.noShrink(fc.nat()),
  /** The active one when the day begins. */
  account: fc.constant(account),
  opening: fc.constantFrom<{ date: string; time: string }>(
    ...(nights > 0 ? evenings : openings),
    ...(hasPairs ? pairOpenings : []),
  ),
  /** After each of them, the day goes on. */
  nights: fc.array(night, { minLength: nights, maxLength: nights }),
  /** In the first night. */
  split: nights > 0 ? split : fc.constant(null),
  /** How long the user is there before a night, and after the last one. */
  stretchSeconds: fc.constant(stretchSeconds),
  /** Whether live prices come from Interactive Brokers, whose script takes its time. */
  hasIbPrices: fc.constantFrom(...(account === 'ib' ? [false, false, false, true] : [false])),
  windows: fc.integer({ min: 1, max: 2 }),
  /** Whether the user looks at them. */
  isWatched: fc.constantFrom(false, false, true),
  /** The simulation's, in dollars. */
  feePerShare: fc.constantFrom(0, 0.02),
  /** The user's daily limits on what strategies may enter by themselves. */
  limits: fc.record({
    trades: fc.oneof(fc.integer({ min: 1, max: 8 }), fc.integer({ min: 9, max: 40 })),
    loss: fc.integer({ min: 5, max: 500 }),
  }),
  /** What client strategies enter. */
  direction: fc.constantFrom<Direction>('long', 'long', 'long', 'short'),
  strategies:
    strategies === 'lab'
      ? fc.constant([])
      : clientStrategies(hasPairs ? [...SYMBOLS, PAIR] : SYMBOLS, nights + 1, stretchSeconds),
  /** Python strategies. They raise signals, which a person answers. */
  labStrategies: fc.array(
    fc.record({
      symbol,
      deployment: fc.record<StrategyDeploymentRequest>({
        // Beside others, one that ignores their shares could turn the whole position around.
        ignoreOpenPosition: strategies === 'lab' ? fc.boolean() : fc.constant(false),
        // Few bars are quickly passed on.
        lookbackDays: fc.constant(1),
      }),
      ...labStrategyDetails('1 min'),
    }),
    strategies === 'client' ? { maxLength: 0 } : { minLength: 1, maxLength: 3 },
  ),
  /** Shares that were there before. */
  held: fc.array(transfers, {
    maxLength: account === 'simulation' || account === 'none' ? 0 : 1,
  }),
});

export type DayPlan = ValuesOf<ReturnType<typeof createDetails>> & { happenings: Happening[] };

export function dayPlans(options: DayOptions): fc.Arbitrary<DayPlan> {
  const { lengths = { minLength: 8, maxLength: 30 }, nights = 0 } = options;
  const seconds = (nights + 1) * (options.stretchSeconds ?? STRETCH_SECONDS);
  const plans = fc.record({
    ...createDetails(options),
    happenings: happenings(options.happenings, lengths, seconds),
  });
  // Lists would often be short, and numbers at their ends.
  return fc.noBias(plans.map(tradePairsAtNight));
}

function tradePairsAtNight(plan: DayPlan): DayPlan {
  if (!pairOpenings.some(({ date }) => date === plan.opening.date)) return plan;
  return { ...plan, strategies: plan.strategies.map((one) => ({ ...one, symbol: PAIR })) };
}
