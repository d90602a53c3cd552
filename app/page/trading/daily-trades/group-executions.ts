import type { BrokerExecution, Instrument, OrderAction } from '../../../shared/broker-records';
import { groupBy } from '../../../shared/group-by';
import { toMilliseconds } from '../../../shared/value-readers';
import { roundHalfAwayFromZero } from '../../foundation/format';

/** The sum of the known values; null if there are none. */
function sumKnown(figures: (number | null)[]): number | null {
  const known = figures.filter((figure) => figure !== null);
  return known.length > 0 ? known.reduce((total, figure) => total + figure, 0) : null;
}

/** The fills of one order, as one row. */
export interface DailyTradeGroup {
  rowKey: string;
  symbol: string;
  instrument?: Instrument;
  action: OrderAction;
  quantity: number;
  avgPrice: number;
  /** Time of the last fill in epoch milliseconds; null when none could be parsed. */
  time: number | null;
  commission: number;
  /** Realized P&L after commissions; null if the broker doesn't report it. */
  realizedPnL: number | null;
  /** True if it closed a position: an opening order realizes only its commission. */
  isClosing: boolean;
  orderRef: string | null;
  fillCount: number;
}

export function groupExecutions(executions: BrokerExecution[]): DailyTradeGroup[] {
  const fillsByKey = groupBy(
    executions,
    ({ orderId, symbol, action }) => `${orderId}:${symbol}:${action}`,
  );
  const groups = [...fillsByKey].map(([rowKey, fills]): DailyTradeGroup => {
    const sum = (read: (fill: BrokerExecution) => number) =>
      fills.reduce((total, fill) => total + read(fill), 0);
    const times = fills.map(({ execTime }) => toMilliseconds(execTime) ?? 0);
    const quantity = sum((fill) => fill.quantity);
    const commission = sum((fill) => fill.commission ?? 0);
    const realizedPnL = sumKnown(fills.map((fill) => fill.realizedPnL));
    return {
      rowKey,
      symbol: fills[0].symbol,
      instrument: fills[0].instrument,
      action: fills[0].action,
      quantity,
      avgPrice: quantity > 0 ? sum((fill) => fill.price * fill.quantity) / quantity : 0,
      time: Math.max(...times) || null,
      commission,
      realizedPnL,
      isClosing:
        realizedPnL !== null &&
        roundHalfAwayFromZero(realizedPnL) !== 0 &&
        roundHalfAwayFromZero(realizedPnL + commission) !== 0,
      orderRef: fills.find(({ orderRef }) => orderRef)?.orderRef ?? null,
      fillCount: fills.length,
    };
  });
  return groups.sort((one, other) => (one.time ?? 0) - (other.time ?? 0));
}

export const isInDollars = ({ instrument }: DailyTradeGroup): boolean =>
  !instrument || instrument.currency === 'USD';

/**
 * Sums up the orders in dollars. Results are null if the broker doesn't report them, and 0 for a day
 * without trades.
 */
export function sumUpDay(orders: DailyTradeGroup[]) {
  const groups = orders.filter(isInDollars);
  const commission = groups.reduce((total, group) => total + group.commission, 0);
  const netPnL = sumKnown(groups.map(({ realizedPnL }) => realizedPnL));
  if (netPnL === null && groups.length > 0) {
    return { closingCount: null, winRate: null, commission, realizedPnL: null, netPnL };
  }
  const closed = groups.filter(({ isClosing }) => isClosing).map(({ realizedPnL }) => realizedPnL);
  const wins = closed.filter((result) => (result ?? 0) > 0);
  return {
    closingCount: closed.length,
    winRate: closed.length > 0 ? (wins.length / closed.length) * 100 : 0,
    commission,
    realizedPnL: sumKnown(closed) ?? 0,
    /** With the commissions of opening orders. */
    netPnL: netPnL ?? 0,
  };
}

/** Derives an order's origin from keywords in its reference; the first match wins. */
const tags = [
  { words: ['TP'], text: 'TP', tone: 'gain' },
  { words: ['SL', 'BREAKEVEN'], text: 'SL', tone: 'loss' },
  { words: ['MAX', 'BRACKET_FAIL'], text: 'MAX', tone: 'warn' },
  { words: [''], text: 'MAN', tone: 'neutral' },
] as const;

export function tagOf(orderRef: string) {
  // A strategy's reference may contain these letters by chance, as in TSLA: match only its suffix.
  const reference = orderRef
    .toUpperCase()
    .replace(/^(?:PYSTRAT-|STRATEGY:).*?(?=(?:-TP|-SL)?$)/, '');
  return tags.find(({ words }) => words.some((word) => reference.includes(word))) ?? tags[3];
}
