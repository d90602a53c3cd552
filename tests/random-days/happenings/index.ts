/** All that can happen in a day. Each entry of a group's table says everything about one thing. */
import fc, { type Arbitrary } from 'fast-check';
import { anyOf, weighted, type VariantOf } from '../variants';
import { accountHappenings } from './accounts';
import { alpacaHappenings } from './alpaca';
import { computerHappenings } from './computer';
import type { HappeningType, Scene } from './happening';
import { holdingHappenings } from './holdings';
import { ibHappenings } from './ib';
import { marketHappenings } from './market';
import { personHappenings } from './person';
import { signalHappenings } from './signals';
import { siteHappenings } from './site';
import { strategyHappenings } from './strategies';

const groups = {
  market: marketHappenings,
  computer: computerHappenings,
  strategies: strategyHappenings,
  person: personHappenings,
  signals: signalHappenings,
  accounts: accountHappenings,
  holdings: holdingHappenings,
  site: siteHappenings,
  alpaca: alpacaHappenings,
  ib: ibHappenings,
};

/** How often something of each group happens, compared with the others. */
export type GroupWeights = { readonly [Group in keyof typeof groups]?: number };

type Tables = (typeof groups)[keyof typeof groups];

interface Occasion {
  /** From the day's start. */
  second: number;
  /** Chooses among the windows that are open then. */
  window: number;
}

export type Happening = Occasion & VariantOf<Tables>;

const types = Object.assign({}, ...Object.values(groups)) as Record<
  string,
  HappeningType<Happening>
>;

export const typeOf = ({ kind }: Happening) => types[kind]!;

/**
 * Much happens around full minutes, when strategies act on new bars, and so in the middle of
 * something else.
 */
function seconds(max: number): Arbitrary<number> {
  const minute = fc.integer({ min: 1, max: max / 60 - 1 });
  const around = fc.tuple(minute, fc.nat({ max: 4 })).map(([whole, second]) => whole * 60 + second);
  return weighted([2, fc.integer({ min: 1, max })], [1, around]);
}

export function happenings(
  weights: GroupWeights,
  lengths: fc.ArrayConstraints,
  maxSecond: number,
): Arbitrary<Happening[]> {
  const occasions = fc.record<Occasion>({ second: seconds(maxSecond), window: fc.nat({ max: 2 }) });
  const ofGroups = Object.entries(weights).map(([group, weight]) => ({
    weight,
    arbitrary: anyOf(groups[group as keyof typeof groups]),
  }));
  return fc
    .array(fc.tuple(occasions, fc.oneof(...ofGroups)), lengths)
    .map((list) =>
      list
        .map(([occasion, variant]) => ({ ...occasion, ...variant }))
        .toSorted((first, next) => first.second - next.second),
    );
}

export async function play(happening: Happening, day: Omit<Scene, 'window'>): Promise<void> {
  const type = typeOf(happening);
  if (!type.run) return;
  if (!type.isOutside) day.clock.wake();
  const windows = day.computer.windows.filter(({ isHome }) => isHome());
  await type.run({ ...day, window: windows[happening.window % windows.length] }, happening);
}
