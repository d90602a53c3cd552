/** Counts how many of the shares that were to have a stop-loss or take-profit lack it. */
import type { BrokerOrder, BrokerPosition } from '../../shared/broker-records';
import {
  countShares,
  coverOf,
  isStopOrder,
  sideOf,
  wholeShares,
  type Holdings,
} from '../../shared/exit-cover';
import { canonicalSymbol, isSameSymbol } from '../../shared/symbols';
import type { ProtectiveExit } from './records';

export interface ProtectedHoldings extends Holdings {
  positions: readonly BrokerPosition[];
}

type Kind = Pick<ProtectiveExit, 'role' | 'order'>;
type PositionView = Pick<ProtectiveExit, 'held' | 'averageCost'>;

/** Exits of one kind protect the same shares in the same way. */
const kindOf = ({ role, order: { symbol, action } }: Kind) =>
  [canonicalSymbol(symbol), action, role].join(' ');

/** Returns the position, and how many of its shares no open order of the kind covers. */
function look({ role, order }: Kind, holdings: ProtectedHoldings) {
  const { held, exits } = coverOf(holdings, order.symbol, sideOf(order));
  const covering = exits.filter((one) => isStopOrder(one) === (role === 'stop-loss'));
  const position = holdings.positions.find((one) => isSameSymbol(one.symbol, order.symbol));
  return {
    held,
    averageCost: position?.averageCost ?? null,
    bare: held - countShares(covering),
  };
}

/** Returns by how much a split has multiplied the shares. It divides their average cost by as much. */
function findSplit(before: PositionView, now: PositionView): number {
  const factor = (before.averageCost ?? 0) / (now.averageCost ?? Infinity);
  const isSplit =
    Math.abs(now.held - before.held) >= 1 && Math.abs(before.held * factor - now.held) < 1;
  return isSplit ? factor : 1;
}

/** The nearest stop-loss fills first. */
const reachOf = ({ order: { action, auxPrice } }: Kind) =>
  (action === 'SELL' ? 1 : -1) * (auxPrice ?? 0);

const sumShares = (exits: readonly ProtectiveExit[]) =>
  exits.reduce((sum, { quantity }) => sum + quantity, 0);

function countKind(
  exits: readonly ProtectiveExit[],
  holdings: ProtectedHoldings,
): ProtectiveExit[] {
  const [first] = exits;
  if (!first) return [];
  const { bare, ...now } = look(first, holdings);
  const factor = findSplit(first, now);
  // A lost exit can't fill any more, so what is sold since are free shares first.
  const sold = exits.every(({ lost }) => lost) ? Math.max(0, first.held * factor - now.held) : 0;
  // Of an exit for no shares, only the refusal is remembered.
  const free = Math.max(0, ...exits.map((exit) => exit.quantity && exit.free * factor - sold));
  let left = wholeShares(bare - free);
  const counted = exits
    .toSorted(
      (one, other) =>
        // How many shares lack a displaced one isn't known yet.
        Number(Boolean(one.displacedAt)) - Number(Boolean(other.displacedAt)) ||
        reachOf(one) - reachOf(other),
    )
    .map((exit) => {
      const quantity = wholeShares(Math.min(exit.quantity * factor, left));
      left -= quantity;
      return { ...exit, ...now, quantity };
    });
  return counted.map((exit) => ({ ...exit, free: Math.max(0, bare - sumShares(counted)) }));
}

/**
 * Returns the exits, which the broker doesn't have any more, with the shares that lack them: those that
 * no open order covers, less the ones that were to have none. So an exit that has filled isn't missing,
 * nor is one whose entry hasn't.
 */
export function countLacking(
  exits: readonly ProtectiveExit[],
  holdings: ProtectedHoldings,
): ProtectiveExit[] {
  return [...new Set(exits.map(kindOf))].flatMap((kind) =>
    countKind(
      exits.filter((exit) => kindOf(exit) === kind),
      holdings,
    ),
  );
}

/** Counts the shares that lack an exit of this kind already. */
export const countLost = (
  exit: Kind,
  known: readonly ProtectiveExit[],
  holdings: ProtectedHoldings,
): number =>
  sumShares(
    countLacking(
      known.filter((one) => (one.lost || one.displacedAt) && kindOf(one) === kindOf(exit)),
      holdings,
    ),
  );

/** Describes an order that protects shares. `known`: the account's exits, also the lost ones. */
export function describeExit(
  order: Kind['order'] & Pick<BrokerOrder, 'orderType' | 'remaining'>,
  { account, endsAt }: Pick<ProtectiveExit, 'account' | 'endsAt'>,
  known: readonly ProtectiveExit[],
  holdings: ProtectedHoldings,
): ProtectiveExit {
  const exit: Kind = { role: isStopOrder(order) ? 'stop-loss' : 'take-profit', order };
  const { bare, ...now } = look(exit, holdings);
  return {
    ...exit,
    ...now,
    account,
    quantity: order.remaining,
    free: Math.max(0, bare - countLost(exit, known, holdings)),
    endsAt,
  };
}
