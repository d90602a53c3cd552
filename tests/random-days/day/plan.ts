/** All that decides on a day, as plain data: it is generated, shrunk and printed. */
import fc from 'fast-check';
import { ALPACA_FAULTS, type AlpacaFault } from '../brokers/alpaca';
import { IB_FAULTS, type IbFault } from '../brokers/ib';
import { enteringActs, personActs, signalActs, type PersonAct } from '../people/person-acts';
import { labStrategyDetails, type LabStrategyPlan } from '../lab/plan';
import { clientStrategies, type ClientStrategyPlan } from '../people/client-strategies';
import { STRETCH_SECONDS } from './times';

/** The user's accounts. Some have the same broker, and two of them also the same mode. */
export const ACCOUNTS = ['simulation', 'alpaca', 'alpacaOther', 'alpacaLive', 'ib'] as const;
export type AccountId = (typeof ACCOUNTS)[number];

export const SYMBOLS = ['AAPL', 'ACME'] as const;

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
const nights = [
  { date: '2026-12-26', time: '23:50' },
  { date: '2026-11-01', time: '01:50' },
  { date: '2027-03-14', time: '01:50' },
] as const;

export const PAIR = 'BTC-USD';

/** What happens in the course of a day. `second` counts from its start. */
export type Happening = { second: number } & (
  | { kind: 'price jumps' | 'price is wrong for a moment'; symbol: string; percent: number }
  | { kind: 'trading halts'; symbol: string; seconds: number }
  | { kind: 'live prices come late' | 'live prices are missing'; seconds: number }
  | { kind: 'computer sleeps'; seconds: number }
  | { kind: 'server is killed'; seconds: number }
  | { kind: 'window opens' }
  | {
      kind: 'person changes the account';
      account: AccountId;
      window: number;
      act: PersonAct | null;
    }
  | { kind: 'window closes' | 'window reloads' | 'window loses its connection'; window: number }
  | { kind: 'person approves' | 'person rejects'; window: number }
  | {
      kind: 'person trades' | 'person enters positions' | 'person answers a signal';
      window: number;
      act: PersonAct;
    }
  | { kind: 'Alpaca fails'; fault: AlpacaFault }
  | { kind: 'IB fails'; fault: IbFault }
);

export type HappeningKind = Happening['kind'];

export interface DayPlan {
  seed: number;
  /** The active one when the day begins. */
  account: AccountId;
  opening: { date: string; time: string };
  /** After which the day goes on. */
  night: {
    app: 'sleeps' | 'is closed' | 'is awake while shares trade';
    split: { symbol: string; factor: number } | null;
  } | null;
  windows: number;
  /** Whether the user looks at them. */
  isWatched: boolean;
  /** The user's daily limits on what strategies may enter by themselves. */
  limits: { trades: number; loss: number };
  strategies: ClientStrategyPlan[];
  /** Python strategies. They raise signals, which a person answers. */
  labStrategies: (LabStrategyPlan & { symbol: string })[];
  happenings: Happening[];
}

const window = fc.nat({ max: 2 });
const percent = fc.integer({ min: -40, max: 40 }).map((tenths) => tenths / 10);

/** What belongs to each kind, besides its time. */
const details: { [Kind in HappeningKind]: object } = {
  'price jumps': { symbol: fc.constantFrom(...SYMBOLS), percent },
  'price is wrong for a moment': {
    symbol: fc.constantFrom(...SYMBOLS),
    percent: fc.constantFrom(-50, -10, 10, 100),
  },
  'trading halts': {
    symbol: fc.constantFrom(...SYMBOLS),
    seconds: fc.integer({ min: 60, max: 600 }),
  },
  'live prices come late': { seconds: fc.integer({ min: 10, max: 300 }) },
  'live prices are missing': { seconds: fc.integer({ min: 10, max: 300 }) },
  'computer sleeps': { seconds: fc.integer({ min: 5, max: 600 }) },
  'server is killed': { seconds: fc.integer({ min: 1, max: 60 }) },
  'window opens': {},
  'person changes the account': {
    account: fc.constantFrom(...ACCOUNTS),
    window,
    act: fc.option(personActs(SYMBOLS), { freq: 2 }),
  },
  'window closes': { window },
  'window reloads': { window },
  'window loses its connection': { window },
  'person approves': { window },
  'person rejects': { window },
  'person trades': { window, act: personActs(SYMBOLS) },
  'person enters positions': { window, act: enteringActs(SYMBOLS) },
  'person answers a signal': { window, act: signalActs },
  'Alpaca fails': { fault: fc.constantFrom(...ALPACA_FAULTS) },
  'IB fails': { fault: fc.constantFrom(...IB_FAULTS) },
};

function happenings(
  kinds: readonly HappeningKind[],
  lengths: fc.ArrayConstraints,
  stretches: number,
): fc.Arbitrary<Happening[]> {
  const second = fc.integer({ min: 1, max: stretches * STRETCH_SECONDS });
  const all = kinds.map((kind) => ({
    // Brokers have many ways to fail.
    weight: kind.endsWith('fails') ? 5 : 1,
    arbitrary: fc.record({ second, kind: fc.constant(kind), ...details[kind] }),
  }));
  return fc
    .array(fc.oneof(...all) as fc.Arbitrary<Happening>, lengths)
    .map((list) => list.toSorted((first, next) => first.second - next.second));
}

const night = fc.record<NonNullable<DayPlan['night']>>({
  app: fc.oneof(
    { weight: 10, arbitrary: fc.constant('sleeps') },
    { weight: 10, arbitrary: fc.constant('is closed') },
    // Takes half a minute of processor time.
    { weight: 1, arbitrary: fc.constant('is awake while shares trade') },
  ),
  split: fc.option(
    fc.record({ symbol: fc.constantFrom(...SYMBOLS), factor: fc.constantFrom(2, 0.1) }),
    { freq: 2 },
  ),
});

const labStrategies = fc.record({
  symbol: fc.constantFrom(...SYMBOLS),
  ...labStrategyDetails('1 min', '5 mins'),
  // Signals come often.
  movePercent: fc.constantFrom(0, 0.1),
});

export function dayPlans(
  account: AccountId,
  kinds: readonly HappeningKind[],
  { lengths = { maxLength: 12 }, hasLab = false, hasPairs = false, hasNight = false } = {},
): fc.Arbitrary<DayPlan> {
  const stretches = hasNight ? 2 : 1;
  const plans = fc.record<DayPlan>({
    seed: fc.noShrink(fc.nat()),
    account: fc.constant(account),
    opening: fc.constantFrom<DayPlan['opening'][]>(
      ...(hasNight ? evenings : openings),
      ...(hasPairs ? nights : []),
    ),
    night: hasNight ? night : fc.constant(null),
    windows: fc.integer({ min: 1, max: 2 }),
    isWatched: fc.constantFrom(false, false, true),
    limits: fc.record({
      trades: fc.oneof(fc.integer({ min: 1, max: 8 }), fc.integer({ min: 9, max: 40 })),
      loss: fc.integer({ min: 5, max: 500 }),
    }),
    strategies: clientStrategies(hasPairs ? [...SYMBOLS, PAIR] : SYMBOLS, stretches),
    labStrategies: hasLab
      ? fc.array(labStrategies, { minLength: 1, maxLength: 3 })
      : fc.constant([]),
    happenings: happenings(kinds, lengths, stretches),
  });
  // Lists would often be short, and numbers at their ends.
  return fc.noBias(plans.map(tradePairsAtNight));
}

function tradePairsAtNight(plan: DayPlan): DayPlan {
  if (!nights.some(({ date }) => date === plan.opening.date)) return plan;
  return { ...plan, strategies: plan.strategies.map((one) => ({ ...one, symbol: PAIR })) };
}
