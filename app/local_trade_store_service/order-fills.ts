import type { TradeRecord } from '../shared/trading-performance';

/** Null for a fill that belongs to no order that is known. */
function orderOf({ tradeDate, symbol, side, ibOrderId }: TradeRecord): string | null {
  const isKnown = tradeDate && symbol && ibOrderId && ibOrderId !== '0';
  return isKnown ? `${tradeDate}|${symbol}|${side}|${ibOrderId}` : null;
}

interface FilledOrder {
  trade: TradeRecord;
  /** Of all its fills: quantity by price. */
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
}

/**
 * Makes one trade of all fills of an order on one day. It takes the fills in the order of their time
 * and a part at a time, since a hundred thousand at once would hold up the live prices. Their records
 * become the trades.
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

  /** In the order of their last fills. */
  toTrades(): TradeRecord[] {
    return this.trades.sort((one, other) => (one.timestamp ?? 0) - (other.timestamp ?? 0));
  }
}
