import type { TradeRecord } from '../shared/trading-performance';

/** Returns a key for the fill's order, or null if the order is unknown. */
function orderOf({ tradeDate, symbol, side, ibOrderId }: TradeRecord): string | null {
  const isKnown = tradeDate && symbol && ibOrderId && ibOrderId !== '0';
  return isKnown ? `${tradeDate}|${symbol}|${side}|${ibOrderId}` : null;
}

interface FilledOrder {
  trade: TradeRecord;
  /** The sum of price × quantity over all fills. */
  worth: number;
}

function addFill(order: FilledOrder, fill: TradeRecord): void {
  const { trade } = order;
  trade.firstTimestamp ??= trade.timestamp;
  trade.firstFillTime ??= trade.dateTime;
  order.worth += fill.price * fill.absQuantity;
  trade.tradeId += `,${fill.tradeId}`;
  trade.quantity += fill.quantity;
  trade.absQuantity += fill.absQuantity;
  trade.totalAbsQuantity = trade.absQuantity;
  trade.price = order.worth / trade.absQuantity;
  trade.commission += fill.commission;
  trade.realizedPnl += fill.realizedPnl;
  trade.fillCount = (trade.fillCount ?? 1) + 1;
  trade.timestamp = trade.lastTimestamp = fill.timestamp;
  trade.dateTime = trade.lastFillTime = fill.dateTime;
  trade.isoTime = fill.isoTime;
  if (fill.isEstimated) trade.isEstimated = true;
}

/**
 * Merges all fills of an order on one day into one trade. Fills must be added by time, in batches:
 * parsing a hundred thousand at once would delay live prices. The added records are mutated.
 */
export class OrderFills {
  private readonly trades: TradeRecord[] = [];
  private readonly orders = new Map<string, FilledOrder>();

  add(fills: readonly TradeRecord[]): void {
    for (const fill of fills) {
      const order = orderOf(fill);
      const known = order === null ? undefined : this.orders.get(order);
      if (known) {
        addFill(known, fill);
        continue;
      }
      this.trades.push(fill);
      if (order !== null) {
        fill.fillCount = 1;
        this.orders.set(order, { trade: fill, worth: fill.price * fill.absQuantity });
      }
    }
  }

  /** Returns the trades by the time of their last fill. */
  toTrades(): TradeRecord[] {
    return this.trades.sort((one, other) => (one.timestamp ?? 0) - (other.timestamp ?? 0));
  }
}
