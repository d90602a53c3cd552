import fc from 'fast-check';
import type { Computer } from '../day/computer';
import type { Market } from '../market/market';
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
  run(scene: Scene, details: Details): unknown;
}

export const defineHappening = <Details extends object>(type: HappeningType<Details>) => type;

/** The place of something in a list whose length the plan doesn't know. */
export const place = fc.nat({ max: 5 });
export const pick = <Item>(items: readonly Item[], index: number): Item | undefined =>
  items[index % items.length];

const FAULT_MS = 120_000;

/** Begins something at a broker, and ends it later. */
export function doForAWhile(
  { clock }: Pick<Scene, 'clock'>,
  set: (isOn: boolean) => unknown,
  delayMs = FAULT_MS,
): void {
  set(true);
  clock.after(delayMs, () => void set(false), { isOutside: true });
}

/** Something at a broker that needs no details. */
export const defineFault = (run: (computer: Computer) => unknown): HappeningType => ({
  run: ({ computer }) => run(computer),
});

export const defineLongFault = (set: (computer: Computer, isOn: boolean) => unknown) =>
  defineFault((computer) => doForAWhile(computer, (isOn) => set(computer, isOn)));
