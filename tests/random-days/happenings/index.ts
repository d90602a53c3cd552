/** All that can happen in a day. Each entry of a group's table says everything about one thing. */
import fc, { type Arbitrary } from 'fast-check';
import type { Computer } from '../day/computer';
import { anyOf, weighted, type VariantOf } from '../variants';
import { absences } from './absences';
import { accountHappenings } from './accounts';
import { alpacaHappenings } from './alpaca';
import { computerHappenings } from './computer';
import { pick, type HappeningType } from './happening';
import { ibHappenings } from './ib';
import { marketHappenings } from './market';
import { personHappenings } from './person';
import { signalHappenings } from './signals';
import { siteHappenings } from './site';
import { setMinute } from '../strategies';
import { strategyHappenings } from './strategies';

/** These happen elsewhere, and leave the computer asleep. */
const outside = {
  market: marketHappenings,
  absences,
  site: siteHappenings,
  alpaca: alpacaHappenings,
  ib: ibHappenings,
};

const groups = {
  ...outside,
  computer: computerHappenings,
  strategies: strategyHappenings,
  person: personHappenings,
  signals: signalHappenings,
  accounts: accountHappenings,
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

/**
 * Much happens around full minutes, when strategies act on new bars, and so in the middle of
 * something else; and much right before the times at which people have them close.
 */
function seconds(max: number): Arbitrary<number> {
  const minute = fc.integer({ min: 1, max: max / 60 - 1 });
  const around = fc.tuple(minute, fc.nat({ max: 4 })).map(([whole, second]) => whole * 60 + second);
  const before = fc.tuple(setMinute, fc.nat({ max: 50 })).map(([whole, left]) => whole * 60 - left);
  return weighted([4, fc.integer({ min: 1, max })], [2, around], [max < 1200 ? 0 : 1, before]);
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

export async function play(happening: Happening, computer: Computer): Promise<void> {
  const { clock, market, windows } = computer;
  if (!Object.values(outside).some((group) => happening.kind in group)) clock.wake();
  const window = pick(
    windows.filter(({ isHome }) => isHome()),
    happening.window,
  );
  await types[happening.kind]!.run({ computer, clock, market, window }, happening);
}
