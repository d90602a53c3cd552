import fc, { type Arbitrary } from 'fast-check';
import type { Computer } from '../day/computer';
import type { MarketPlan } from '../market/market';
import type { DayWindow } from '../page';
import type { DayClock } from '../world/clock';

/** What the day's plan says about prices and their feed. */
export type MarketEvents = {
  [Name in 'moves' | 'halts' | 'feedFaults' | 'splits']: NonNullable<MarketPlan[Name]>[number][];
};

export interface Scene {
  computer: Computer;
  clock: DayClock;
  /** The one that the user has before them; undefined if all are closed. */
  window: DayWindow | undefined;
}

/** Everything about one thing that can happen in a day. */
export interface HappeningType<Details extends object = object> {
  /** Compared with the others of its group. Defaults to 1. */
  weight?: number;
  /** What a plan decides about it. */
  details?: { [Name in keyof Details]: Arbitrary<Details[Name]> };
  /** For what happens to prices or their feed. All of it is known before the day begins. */
  plan?(events: MarketEvents, details: Details, period: { from: number; to: number }): void;
  /** For everything else. */
  run?(scene: Scene, details: Details): unknown;
  /** Whether it leaves the computer asleep, because it happens elsewhere. */
  isOutside?: boolean;
}

export const defineHappening = <Details extends object>(type: HappeningType<Details>) => type;

/** Something at a broker that needs no details. */
export const defineFault = (run: (scene: Scene) => unknown): HappeningType => ({
  run,
  isOutside: true,
});

/** Percentages with one decimal. */
export const percents = (min: number, max: number) =>
  fc.integer({ min: Math.round(min * 10), max: Math.round(max * 10) }).map((tenths) => tenths / 10);
