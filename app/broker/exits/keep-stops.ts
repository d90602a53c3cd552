import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { isStopOrder } from '../../shared/exit-cover';
import { isSameSymbol } from '../../shared/symbols';
import { readWhole } from '../open-account';
import type { Protection } from '../protection';
import type { BrokerAccount } from '../types';

const logger = createLogger('PositionExits');

type Keeper = Pick<Protection, 'displace'>;

async function noteStops(account: BrokerAccount, orderId: string, keeper: Keeper): Promise<void> {
  // Brokers refuse single requests, mostly for their number.
  const reading = await readWhole(account).catch(() => readWhole(account));
  const { trades, account: snapshot } = reading;
  const entry = trades.openOrders.find((order) => String(order.orderId) === orderId);
  if (!entry) return;
  const stops = trades.openOrders
    .filter((order) => order.parentId === entry.orderId && isStopOrder(order))
    .map((stop) => ({
      ...stop,
      remaining: Math.min(stop.remaining, Math.max(0, entry.filled - stop.filled)),
    }));
  if (stops.length === 0) return;
  const held = snapshot.positions.find(({ symbol }) => isSameSymbol(symbol, entry.symbol));
  keeper.displace(trades, stops, { averageCost: held?.averageCost ?? null, gaveWayTo: null });
}

/**
 * Call it before a person cancels or changes an order. With an entry, the broker also cancels its
 * stop-loss, which protects what the entry has bought, or buys meanwhile. So that is put back later,
 * unless the broker has kept it or the shares are sold. Never rejects, since nothing may hold up the
 * cancel.
 */
export const keepStops = (account: BrokerAccount, orderId: string, keeper: Keeper): Promise<void> =>
  noteStops(account, orderId, keeper).catch((error: unknown) =>
    logger.warn(`The exits of order ${orderId} aren't known:`, errorMessage(error, 'no reason')),
  );
