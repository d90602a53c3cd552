/** Brings a ledger up to date with a reading of its account, over days, nights and splits. */
import { etDateOf } from '../shared/market-time';
import { isRecent } from '../shared/recency';
import {
  applyFills,
  countAll,
  findCostBefore,
  isEntry,
  MIN_SHARES,
  sumFills,
  type OrderFill,
} from './balance';
import { explainChange } from './explain-change';
import {
  currentBalance,
  followCosts,
  isSameOrder,
  listTrades,
  openLedger,
  type Ledger,
  type Reading,
} from './ledger';
import { findSplit, split } from './splits';

/** A position may be behind its fills for so long. */
const MAX_LAG_MS = 20_000;

/**
 * Adds the listed fills to the known ones. A broker that has restarted may list fewer than before, and
 * whoever has lost the signals still knows whose shares these are.
 */
function mergeFills(known: readonly OrderFill[], listed: readonly OrderFill[]): OrderFill[] {
  const unlisted = known.filter((fill) => !listed.some(isSameOrder(fill)));
  const current = listed.map((fill) => ({
    ...known.find(isSameOrder(fill)),
    isEstimated: false,
    ...fill,
  }));
  // An exit may have the time of its entry.
  return [...unlisted, ...current].sort(
    (first, next) =>
      Date.parse(first.time) - Date.parse(next.time) ||
      Number(isEntry(next)) - Number(isEntry(first)),
  );
}

/** A broker may list a filled order no more. Then only what was known of it tells a stop, a target or an entry. */
const describeByOrder =
  ({ resting, fills }: Ledger) =>
  (fill: OrderFill): OrderFill => {
    const { reason, isStopOrder, hasExits } =
      [...resting, ...fills].find(isSameOrder(fill)) ?? fill;
    return { ...fill, reason, ...(isStopOrder && { isStopOrder }), ...(hasExits && { hasExits }) };
  };

/** Returns the ledger after these fills, oldest first. */
function bookFills(ledger: Ledger, fills: OrderFill[]): Ledger {
  const past = { ...ledger, fills };
  const openingCost = followCosts(past, fills).cost ?? ledger.averageCost;
  return {
    ...past,
    openingCost,
    opening: currentBalance(past),
    fills: [],
    trades: listTrades(past),
  };
}

function startNewDay(ledger: Ledger, { date, earlierFills, ...now }: Reading): Ledger {
  const fills = mergeFills(ledger.fills, earlierFills);
  const isMissedDay = ({ time }: OrderFill) => etDateOf(time)! > ledger.date;
  const missed = fills.filter(isMissedDay);
  const evening = bookFills(
    ledger,
    fills.filter((fill) => !isMissedDay(fill)),
  );
  // What has filled on later days may have followed a split.
  const later = [...missed, ...mergeFills([], now.fills)];
  const held = now.shares - sumFills(later);
  const cost = findCostBefore(now.shares, now.averageCost, later);
  const factor = findSplit(evening, cost, held, false);
  return { ...bookFills(split(evening, factor), missed), date };
}

/** Returns what orders have traded beyond the fills that were known. */
const listNewFills = (fills: readonly OrderFill[], known: readonly OrderFill[]) =>
  fills.flatMap((fill) => {
    const shares = fill.shares - (known.find(isSameOrder(fill))?.shares ?? 0);
    return Math.abs(shares) < MIN_SHARES ? [] : { ...fill, shares };
  });

/** Returns the ledger after a reading, and the fills that no earlier one had, oldest first. */
export function updateLedger(
  known: Ledger,
  reading: Reading,
): { ledger: Ledger; newFills: OrderFill[] } {
  const { date, averageCost, epochId, instrument = known.instrument } = reading;
  // An account that was reset holds nothing, and uses its order ids again.
  const earlier =
    known.epochId && known.epochId !== epochId
      ? { ...openLedger(known.date), trades: listTrades(known) }
      : known;
  const describe = describeByOrder(earlier);
  const now = {
    ...reading,
    fills: reading.fills.map(describe),
    earlierFills: reading.earlierFills.map(describe),
  };
  const resting = now.resting.map((order) => {
    const { time } = earlier.resting.find(isSameOrder(order)) ?? order;
    return { ...order, time };
  });
  const isNewDay = date !== earlier.date;
  let ledger = isNewDay ? startNewDay(earlier, now) : earlier;
  let fills = mergeFills(ledger.fills, now.fills);
  const held = now.shares - sumFills(fills);
  if (isNewDay || fills.length === 0) {
    // A purchase after the last reading changes the average cost, too, as does the user's own entry.
    const isCostCurrent =
      isNewDay && now.earlierFills.every((fill) => earlier.fills.some(isSameOrder(fill)));
    const cost = findCostBefore(now.shares, averageCost, fills);
    ledger = split(ledger, findSplit(ledger, cost, held, isCostCurrent));
  }
  const missing = held - countAll(ledger.opening);
  const changes = () => explainChange(missing, ledger, earlier, now);
  const missed = isNewDay ? changes() : [];
  if (isNewDay) {
    const { balance, trades } = applyFills(ledger.opening, missed);
    const openingCost = followCosts(ledger, missed).cost;
    ledger = { ...ledger, opening: balance, openingCost, trades: [...ledger.trades, ...trades] };
  } else if (sumFills(fills) !== sumFills(earlier.fills)) {
    ledger = { ...ledger, filledAt: now.time };
  } else if (!isRecent(Date.parse(ledger.filledAt ?? ''), MAX_LAG_MS, Date.parse(now.time))) {
    fills = mergeFills([...fills, ...changes()], []);
  }
  const openingCost = fills.length === 0 ? averageCost : ledger.openingCost;
  if (Math.abs(missing) < MIN_SHARES) ledger = { ...ledger, agreedAt: fills.at(-1)?.time };
  return {
    ledger: { ...ledger, fills, resting, averageCost, openingCost, epochId, instrument },
    newFills: isNewDay
      ? mergeFills([], [...listNewFills(now.earlierFills, earlier.fills), ...missed, ...fills])
      : listNewFills(fills, earlier.fills),
  };
}
