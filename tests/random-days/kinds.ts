/** The kinds of random days: at which broker they play, and what happens in them. */
import fc, { type Arbitrary } from 'fast-check';
import type { AccountId } from './brokers/broker';
import { dayPlans, type DayPlan } from './day/plan';
import { runDay } from './day/run-day';
import type { GroupWeights } from './happenings';
import { labSessions } from './lab/sessions';
import { weighted } from './variants';

const days = (plans: Arbitrary<DayPlan>) =>
  fc.asyncProperty(plans, async (plan) => {
    const faults = await runDay(plan);
    if (faults.length > 0) throw new Error(faults.join('\n'));
  });

const common = { market: 2, absences: 3, computer: 2, strategies: 2 };

/** Days at one broker, with a person who trades beside strategies. `faults` are the broker's own. */
const atBroker = (account: AccountId, faults: GroupWeights) => {
  const happenings = { ...common, person: 6, ...faults };
  return weighted(
    [3, dayPlans({ account, happenings })],
    [2, dayPlans({ account, happenings, nights: 1 })],
    [1, dayPlans({ account, happenings, nights: 2, stretchSeconds: 900 })],
    [1, dayPlans({ account, happenings: { ...happenings, signals: 8 }, strategies: 'both' })],
    [1, dayPlans({ account, happenings: { ...happenings, accounts: 5 } })],
  );
};

const clientDays = (account: AccountId) =>
  dayPlans({ account, happenings: common, lengths: { maxLength: 12 }, hasPairs: true });

/** Days on which the user is there for minutes only, and leaves the rest to Python strategies. */
const labNights = (account: AccountId) =>
  dayPlans({
    account,
    happenings: {
      market: 1,
      signals: 8,
      person: 2,
      absences: 1,
      computer: 1,
      accounts: 2,
      ...(account !== 'simulation' && { site: 1 }),
    },
    lengths: { minLength: 6, maxLength: 15 },
    strategies: 'lab',
    nights: 2,
    stretchSeconds: 240,
  });

export const dayKinds = {
  client: days(weighted([15, clientDays('simulation')], [1, clientDays('none')])),
  simulation: days(atBroker('simulation', {})),
  alpaca: days(atBroker('alpaca', { alpaca: 5, site: 2 })),
  ib: days(atBroker('ib', { ib: 5, site: 2 })),
  lab: days(labSessions),
  nights: days(
    fc.oneof(...(['simulation', 'alpaca', 'ib'] as const).map((account) => labNights(account))),
  ),
};

export type DayKindName = keyof typeof dayKinds;
