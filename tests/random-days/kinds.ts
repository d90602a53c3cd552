/** The kinds of random days. */
import type { Arbitrary } from 'fast-check';
import { dayPlans, type DayPlan, type HappeningKind } from './day/plan';
import { runDay } from './day/run-day';

interface DayKind {
  plans: Arbitrary<DayPlan>;
  /** Returns what went wrong, in sentences. */
  run: typeof runDay;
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

export const dayKinds = {
  /** Client strategies in one or more windows, at the simulation. */
  client: { plans: dayPlans(inClientDays), run: runDay },
} satisfies Record<string, DayKind>;

export type DayKindName = keyof typeof dayKinds;
