/** The kinds of random days. */
import type { Arbitrary } from 'fast-check';
import { dayPlans, type DayPlan, type HappeningKind } from './day/plan';
import { runDay } from './day/run-day';
import { labPlans, type LabPlan } from './lab/plan';
import { runLabDay } from './lab/run-lab-day';

interface DayKind<Plan> {
  plans: Arbitrary<Plan>;
  /** Returns what went wrong, in sentences; nothing after a good day. */
  run: (plan: Plan, console: Partial<Console>) => Promise<string[]>;
}

const inClientDays: readonly HappeningKind[] = [
  'price jumps',
  'computer sleeps',
  'server is killed',
  'window opens',
  'window closes',
  'window reloads',
  'window loses its connection',
  'person approves',
  'person rejects',
];

const marketEvents: readonly HappeningKind[] = [
  'price is wrong for a moment',
  'trading halts',
  'live prices come late',
  'live prices are missing',
];

/** Client strategies in one or more windows, at the simulation. */
const client: DayKind<DayPlan> = { plans: dayPlans('simulation', inClientDays), run: runDay };

/** The same with halts, faulty feeds, and pairs that trade around the clock. */
const market: DayKind<DayPlan> = {
  plans: dayPlans('simulation', [...inClientDays, ...marketEvents], { hasPairs: true }),
  run: runDay,
};

/** The same at Alpaca, which fails now and then. */
const alpaca: DayKind<DayPlan> = {
  plans: dayPlans('alpaca', [...inClientDays, 'Alpaca fails']),
  run: runDay,
};

/** A person who trades by hand, beside a few client strategies. */
const inPersonDays: readonly HappeningKind[] = [
  ...inClientDays,
  ...inClientDays.map(() => 'person trades' as const),
];
const lengths = { minLength: 8, maxLength: 30 };
const person: DayKind<DayPlan> = {
  plans: dayPlans('simulation', inPersonDays, { lengths }),
  run: runDay,
};
const personAtAlpaca: DayKind<DayPlan> = {
  plans: dayPlans('alpaca', [...inPersonDays, 'Alpaca fails'], { lengths }),
  run: runDay,
};

/** A person who changes between two accounts, and enters positions in one of them. */
const accounts: DayKind<DayPlan> = {
  plans: dayPlans(
    'simulation',
    [
      ...inPersonDays,
      'person changes the broker',
      'person changes the broker',
      'person changes the broker',
      'person enters positions',
      'person enters positions',
    ],
    { lengths },
  ),
  run: runDay,
};

/** The same with Python strategies, whose signals the person answers. */
const signals: DayKind<DayPlan> = {
  plans: dayPlans(
    'simulation',
    [...inPersonDays, ...inPersonDays.map(() => 'person answers a signal' as const)],
    { lengths, hasLab: true },
  ),
  run: runDay,
};

/** The same at Interactive Brokers, through the real Python service. */
const ib: DayKind<DayPlan> = { plans: dayPlans('ib', [...inClientDays, 'IB fails']), run: runDay };

const personAtIb: DayKind<DayPlan> = {
  plans: dayPlans('ib', [...inPersonDays, 'IB fails'], { lengths }),
  run: runDay,
};

/** In the evening and the next morning, with positions that are kept over the night. */
const nights: DayKind<DayPlan> = {
  plans: dayPlans('simulation', inPersonDays, { lengths, hasNight: true }),
  run: runDay,
};
const nightsAtAlpaca: DayKind<DayPlan> = {
  plans: dayPlans('alpaca', [...inPersonDays, 'Alpaca fails'], { lengths, hasNight: true }),
  run: runDay,
};
const nightsAtIb: DayKind<DayPlan> = {
  plans: dayPlans('ib', [...inPersonDays, 'IB fails'], { lengths, hasNight: true }),
  run: runDay,
};

/** A Python strategy, live beside its backtest. */
const lab: DayKind<LabPlan> = { plans: labPlans, run: runLabDay };

export type DayKindName =
  | 'client'
  | 'market'
  | 'alpaca'
  | 'person'
  | 'personAtAlpaca'
  | 'accounts'
  | 'signals'
  | 'ib'
  | 'personAtIb'
  | 'nights'
  | 'nightsAtAlpaca'
  | 'nightsAtIb'
  | 'lab';

export const dayKinds = {
  client,
  market,
  alpaca,
  person,
  personAtAlpaca,
  accounts,
  signals,
  ib,
  personAtIb,
  nights,
  nightsAtAlpaca,
  nightsAtIb,
  lab,
} as Record<DayKindName, DayKind<unknown>>;
