/** What becomes of a strategy's state with a new day, new code, a split, or a closed position. */
import { findPositionSplit } from '../../../shared/split-ratio';
import { mayOwn, type Holding, type SavedState, type SetTimes, type State } from './saved-state';

/** Smaller changes of the average cost come from a stock dividend, if not from a trade. */
const SPLIT_FROM = 1.1;

export interface Present {
  /** YYYY-MM-DD, Eastern Time. */
  today: string;
  isIntraday: boolean;
  /** Hash of the strategy's present code and parameters. */
  rules: string;
  /**
   * Returns from when on its set times count, given whether there was something to exit. Missing while
   * that isn't known.
   */
  followSetTimes?: ((saved: SavedState, canExit: boolean) => SetTimes | undefined) | undefined;
  /** Whether an order of the strategy has filled today. */
  hasTraded: boolean;
  /** Undefined while the account isn't known. */
  holding: Omit<Holding, 'since'> | null | undefined;
  /** Converts a state after a split. Returns null if the strategy leaves that to us. */
  convert: (state: State, factor: number) => State | null;
}

/** Returns 2 if two new shares have replaced each old one since another day, and 1 without a split. */
function findSplit(before: Holding, now: Omit<Holding, 'since'>, today: string): number {
  const factor = before.since < today ? findPositionSplit(before, now) : 1;
  return Math.max(factor, 1 / factor) > SPLIT_FROM ? factor : 1;
}

const isNumeric = (value: unknown) => typeof value === 'number' || typeof value === 'object';

/** Numbers may be prices or quantities; texts and flags stay true. */
function dropNumbers(state: State): State {
  const kept = Object.entries(state).filter(([, value]) => value === null || !isNumeric(value));
  return Object.fromEntries(kept);
}

function follow(saved: SavedState, { holding: now, today, convert }: Present): SavedState {
  const { holding: before } = saved;
  if (now === undefined) return saved;
  // Whatever the last run asked for wasn't about the shares of another position.
  const lastRun = saved.lastRun && { ...saved.lastRun, report: null };
  if (now === null) return before ? { ...saved, holding: null, split: undefined, lastRun } : saved;
  if (before?.quantity === now.quantity && before.averageCost === now.averageCost)
    return before.isOwn === now.isOwn ? saved : { ...saved, holding: { ...before, ...now } };
  const followed = {
    ...saved,
    holding: { ...now, since: today },
    // Nor was it about those of an entry that was still open, or of a position that has turned around.
    ...(!(before && before.quantity * now.quantity > 0) && { lastRun }),
  };
  const factor = before ? findSplit(before, now, today) : 1;
  if (factor === 1) return followed;
  const converted = convert(saved.state, factor);
  const state = converted ?? dropNumbers(saved.state);
  const hasLost = !converted && Object.keys(state).length < Object.keys(saved.state).length;
  const split = hasLost ? { factor, date: today } : undefined;
  return { ...followed, state, split };
}

/**
 * Returns the state as it is now, or the same object if nothing has changed. New code starts with an
 * empty state, unless the strategy has shares to look after.
 */
export function renewState(saved: SavedState, present: Present): SavedState {
  const { today, isIntraday, rules, holding: now, followSetTimes, hasTraded } = present;
  // What is held now may have been bought since a set time, unless the strategy had entered before.
  const isKnown = saved.holding !== null || now?.isOwn === true;
  const canExit = now !== null && (!now || !saved.setTimes || isKnown);
  const times = followSetTimes
    ? { setTimes: followSetTimes(saved, canExit), stop: undefined }
    : { setTimes: saved.setTimes, stop: saved.stop };
  const followed = follow(saved, present);
  const { holding } = followed;
  const isUnsure = now === undefined && mayOwn(saved);
  const isInvolved = Boolean(saved.holding ?? holding) || hasTraded || isUnsure;
  const hasNewRules = saved.rules !== undefined && saved.rules !== rules;
  const firstRules = (holding && saved.rules) ?? rules;
  // What it still holds, it goes on looking after. That may only not be known yet.
  const isOver = isIntraday && saved.day < today && !(now?.isOwn || isUnsure);
  if (isOver || (hasNewRules && !isInvolved)) {
    const lastRun = hasNewRules && !isInvolved ? undefined : saved.lastRun;
    const anew = { state: {}, day: today, rules, lastRun };
    return { ...followed, ...times, ...anew };
  }
  const isSame =
    followed.rules === firstRules &&
    followed.setTimes === times.setTimes &&
    followed.stop === times.stop;
  return isSame ? followed : { ...followed, ...times, rules: firstRules };
}
