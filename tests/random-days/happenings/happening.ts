import type { Computer } from '../day/computer';
import type { Market, MarketEvents } from '../market/market';
import type { DayWindow } from '../page';
import type { Kind } from '../variants';
import type { DayClock } from '../world/clock';

export interface Scene {
  computer: Computer;
  clock: DayClock;
  market: Market;
  /** The one that the user has before them; undefined if all are closed. */
  window: DayWindow | undefined;
}

export interface HappeningType<Details extends object = object> extends Kind<Details> {
  /** For what happens to prices or their feed. All of it is known before the day begins. */
  plan?(events: MarketEvents, details: Details, period: { from: number; to: number }): void;
  /** For everything else. */
  run?(scene: Scene, details: Details): unknown;
  /** Whether it leaves the computer asleep, because it happens elsewhere. */
  isOutside?: boolean;
}

export const defineHappening = <Details extends object>(type: HappeningType<Details>) => type;

const FAULT_MS = 120_000;

/** Begins something at a broker, and ends it two minutes later. */
export function doForAWhile({ clock }: Scene, set: (isOn: boolean) => unknown): void {
  set(true);
  clock.after(FAULT_MS, () => void set(false), { isOutside: true });
}

/** Something at a broker that needs no details. */
export const defineFault = (run: (scene: Scene) => unknown): HappeningType => ({
  run,
  isOutside: true,
});

export const defineLongFault = (set: (computer: Computer, isOn: boolean) => unknown) =>
  defineFault((scene) => doForAWhile(scene, (isOn) => set(scene.computer, isOn)));
