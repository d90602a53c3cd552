import type { Computer } from '../day/computer';
import type { Market, MarketPlan } from '../market/market';
import type { DayWindow } from '../page';
import type { Kind } from '../variants';
import type { DayClock } from '../world/clock';

/** What the day's plan says about prices and their feed. */
export type MarketEvents = {
  [Name in 'moves' | 'halts' | 'feedFaults' | 'splits']: NonNullable<MarketPlan[Name]>[number][];
};

export interface Scene {
  computer: Computer;
  clock: DayClock;
  market: Market;
  /** The one that the user has before them; undefined if all are closed. */
  window: DayWindow | undefined;
}

/** Everything about one thing that can happen in a day. */
export interface HappeningType<Details extends object = object> extends Kind<Details> {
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
