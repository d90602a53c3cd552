import { SYMBOLS } from '../day/symbols';
import type { Check } from '.';
import { findHolding, type EnteredPosition, type Fill } from './ledger';
import { couldRead } from './moments';

/** Shorter ones are no news. */
const ABSENCE_MS = 12 * 60_000;
const MINUTE_MS = 60_000;
/** What fills as one begins may have been seen. */
const BEGINNING_MS = 2 * MINUTE_MS;

/** The notice rounds parts of shares. */
const isSameCount = (one: number, other: number) => Math.abs(one - other) < 1e-5;

type Change = Pick<Fill | EnteredPosition, 'symbol' | 'time'>;

/** What was traded while nobody could see it is named once the app has read the account again. */
export const checkAbsences: Check = (evidence) => {
  const { fills, entered, market, computer } = evidence;
  // An account that isn't active is read now and then.
  if (computer.listChosen().length > 1) return [];
  const seen = computer.looks.filter(({ at }) => couldRead(evidence, at - MINUTE_MS, at));
  return seen.slice(1).flatMap(({ at, missedChanges }, index) => {
    const last = seen[index]!.at;
    if (at - last < ABSENCE_MS) return [];
    return SYMBOLS.flatMap((symbol) => {
      const isOfAbsence = (one: Change) =>
        one.symbol === symbol && one.time > last && one.time <= at;
      const traded = fills.filter(isOfAbsence);
      const isSplit = market.splits.some((split) => split.symbol === symbol);
      // A change since then takes the notice away.
      const isSeen = ({ time }: Change) =>
        time < last + BEGINNING_MS || couldRead(evidence, time + 1, time + 1);
      const changes = [...traded, ...entered.filter(isOfAbsence)];
      if (traded.length === 0 || isSplit || changes.some(isSeen)) return [];
      const [before, after] = [last, at].map(
        (time) => findHolding(symbol, time, evidence)?.quantity ?? 0,
      );
      const isNamed = missedChanges.some(
        (change) =>
          change.symbol === symbol &&
          isSameCount(change.before, before!) &&
          isSameCount(change.after, after!),
      );
      return isNamed || before === after
        ? []
        : [`Nobody is told that ${symbol} went from ${before} to ${after} during an absence.`];
    });
  });
};
