import type { BrokerId, BrokerOrder, MissingExit } from '../../shared/broker-records';
import { brokerTraits } from '../../shared/broker-traits';
import { coverOf, findEntry, isStopOrder, wholeShares } from '../../shared/exit-cover';
import { canonicalSymbol } from '../../shared/symbols';
import { countLacking, type ProtectedHoldings } from './lacking-exits';
import type { ProtectiveExit } from './records';

/** Whether the price has jumped over a stop-limit order, which then waits beyond its limit. */
function isJumpedOver(
  { action, orderType, auxPrice, lmtPrice }: BrokerOrder,
  price: number | null,
): boolean {
  if (orderType !== 'STP LMT' || !price || !auxPrice || !lmtPrice) return false;
  return action === 'SELL'
    ? price <= auxPrice && price < lmtPrice
    : price >= auxPrice && price > lmtPrice;
}

/** Returns the stop-losses that are open, but can't fill now. */
function listIdle(broker: BrokerId, holdings: ProtectedHoldings): MissingExit[] {
  const { legsAwaitWholeEntry } = brokerTraits[broker];
  return holdings.positions.flatMap(({ symbol, marketPrice }) => {
    const { held, exits } = coverOf(holdings, symbol);
    // Stop-losses may be for more shares than are left.
    let left = wholeShares(held);
    return exits.filter(isStopOrder).flatMap((order): MissingExit[] => {
      const awaitsEntry = legsAwaitWholeEntry && findEntry(order, holdings.openOrders);
      const cause = awaitsEntry ? 'entry' : 'gap';
      const quantity = Math.min(order.remaining, left);
      if (quantity === 0 || !(awaitsEntry || isJumpedOver(order, marketPrice))) return [];
      left -= quantity;
      return [{ ...nameExit(order), role: 'stop-loss', quantity, cause, reason: null }];
    });
  });
}

const nameExit = ({ orderId, symbol, instrument, action }: ProtectiveExit['order']) => ({
  id: String(orderId),
  symbol,
  instrument,
  action,
});

const listLost = (exits: readonly ProtectiveExit[], holdings: ProtectedHoldings): MissingExit[] =>
  countLacking(
    exits.filter(({ lost }) => lost),
    holdings,
  )
    .filter(({ quantity }) => quantity > 0)
    .map(({ order, role, quantity, lost }) => ({ ...nameExit(order), role, quantity, ...lost! }));

/** Returns the shares that lack an exit: one record for each position, kind of exit and cause. */
export function listMissing(
  broker: BrokerId,
  exits: readonly ProtectiveExit[],
  holdings: ProtectedHoldings,
): MissingExit[] {
  const missing = new Map<string, MissingExit>();
  for (const exit of [...listLost(exits, holdings), ...listIdle(broker, holdings)]) {
    const { symbol, action, role, cause } = exit;
    const key = [canonicalSymbol(symbol), action, role, cause].join(' ');
    const other = missing.get(key);
    const id = other ? `${other.id} ${exit.id}` : exit.id;
    missing.set(key, { ...exit, id, quantity: exit.quantity + (other?.quantity ?? 0) });
  }
  return [...missing.values()];
}
