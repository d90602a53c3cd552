/** The kinds of random days: at which broker they play, and what happens in them. */
import fc, { type Arbitrary, type IAsyncProperty } from 'fast-check';
import { dayPlans, type HappeningKind } from './day/plan';
import { runDay } from './day/run-day';
import { labPlans } from './lab/plan';
import { runLabDay } from './lab/run-lab-day';

/** The product's own log, which a failure's description replaces. */
const quiet = { info() {}, warn() {}, error() {}, log() {}, debug() {} };

/** `run` returns what went wrong, in sentences; nothing after a good day. */
function days<Plan>(
  plans: Arbitrary<Plan>,
  run: (plan: Plan, console: Partial<Console>) => Promise<string[]>,
): IAsyncProperty<[Plan]> {
  return fc.asyncProperty(plans, async (plan) => {
    const faults = await run(plan, quiet);
    if (faults.length > 0) throw new Error(faults.join('\n'));
  });
}

const tradingDays = (...options: Parameters<typeof dayPlans>) => days(dayPlans(...options), runDay);

const times = (count: number, kind: HappeningKind) => Array.from({ length: count }, () => kind);

const clientEvents: readonly HappeningKind[] = [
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
  ...clientEvents,
  'price is wrong for a moment',
  'trading halts',
  'live prices come late',
  'live prices are missing',
];
const half = clientEvents.length;
const personEvents = [...clientEvents, ...times(half, 'person trades')];
const accountEvents = [
  ...personEvents,
  ...times(3, 'person changes the account'),
  ...times(2, 'person enters positions'),
];
const signalEvents = [...personEvents, ...times(half, 'person answers a signal')];

const lengths = { minLength: 8, maxLength: 30 };
const overNight = { lengths, hasNight: true };

export const dayKinds = {
  client: tradingDays('simulation', clientEvents),
  market: tradingDays('simulation', marketEvents, { hasPairs: true }),
  alpaca: tradingDays('alpaca', [...clientEvents, 'Alpaca fails']),
  ib: tradingDays('ib', [...clientEvents, 'IB fails']),
  lab: days(labPlans, runLabDay),
  person: tradingDays('simulation', personEvents, { lengths }),
  personAtAlpaca: tradingDays('alpaca', [...personEvents, 'Alpaca fails'], { lengths }),
  personAtIb: tradingDays('ib', [...personEvents, 'IB fails'], { lengths }),
  nights: tradingDays('simulation', personEvents, overNight),
  nightsAtAlpaca: tradingDays('alpaca', [...personEvents, 'Alpaca fails'], overNight),
  nightsAtIb: tradingDays('ib', [...personEvents, 'IB fails'], overNight),
  accounts: tradingDays('simulation', accountEvents, { lengths }),
  signals: tradingDays('simulation', signalEvents, { lengths, hasLab: true }),
} satisfies Record<string, IAsyncProperty<[unknown]>>;

export type DayKindName = keyof typeof dayKinds;
