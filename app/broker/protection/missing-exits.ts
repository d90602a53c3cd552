import type { MissingExit } from '../../shared/broker-records';
import { coverOf, isJumpedOver } from '../../shared/exit-cover';
import { canonicalSymbol } from '../../shared/symbols';
import { countLacking, type ProtectedHoldings } from './lacking-exits';
import type { ProtectiveExit } from './records';

/** Returns the stop-losses that are open, but can't fill any more. */
const listJumpedOver = (holdings: ProtectedHoldings): MissingExit[] =>
  holdings.positions.flatMap(({ symbol, marketPrice }) =>
    coverOf(holdings, symbol)
      .exits.filter((order) => isJumpedOver(order, marketPrice))
      .map(({ orderId, symbol: name, instrument, action, remaining: quantity }) => {
        const order = { id: String(orderId), symbol: name, instrument, action, quantity };
        return { ...order, role: 'stop-loss', cause: 'gap', reason: null };
      }),
  );

const listLost = (exits: readonly ProtectiveExit[], holdings: ProtectedHoldings): MissingExit[] =>
  countLacking(
    exits.filter(({ lost, displacedAt }) => lost && !displacedAt),
    holdings,
  )
    .filter(({ quantity }) => quantity > 0)
    .map(({ order, role, quantity, lost }) => {
      const { orderId, symbol, instrument, action } = order;
      return { id: String(orderId), symbol, instrument, action, role, quantity, ...lost! };
    });

/** Returns the shares that lack an exit: one record for each position, kind of exit and cause. */
export function listMissing(
  exits: readonly ProtectiveExit[],
  holdings: ProtectedHoldings,
): MissingExit[] {
  const missing = new Map<string, MissingExit>();
  for (const exit of [...listLost(exits, holdings), ...listJumpedOver(holdings)]) {
    const { symbol, action, role, cause } = exit;
    const key = [canonicalSymbol(symbol), action, role, cause].join(' ');
    const other = missing.get(key);
    const id = other ? `${other.id} ${exit.id}` : exit.id;
    missing.set(key, { ...exit, id, quantity: exit.quantity + (other?.quantity ?? 0) });
  }
  return [...missing.values()];
}
