import type { BrokerExecution, OrderAction } from '../../../shared/broker-records';
import { roundHalfAwayFromZero } from '../../foundation/format';
import { parseBrokerTime } from '../broker-time';

/** Null when nothing is known of any. */
function sumKnown(figures: (number | null)[]): number | null {
  const known = figures.filter((figure) => figure !== null);
  return known.length > 0 ? known.reduce((total, figure) => total + figure, 0) : null;
}

/** The fills of one order, as one row. */
export interface DailyTradeGroup {
  rowKey: string;
  symbol: string;
  action: OrderAction;
  quantity: number;
  avgPrice: number;
  /** Of the last fill, in milliseconds since 1970; null when none could be read. */
  time: number | null;
  commission: number;
  /** Won or lost, with the commissions taken off; null from a broker that doesn't tell. */
  realizedPnL: number | null;
  /** It closed something: an opening order costs its commission and no more. */
  isClosing: boolean;
  orderRef: string | null;
  fillCount: number;
}

export function groupExecutions(executions: BrokerExecution[]): DailyTradeGroup[] {
  const fillsByKey = new Map<string, [BrokerExecution, ...BrokerExecution[]]>();
  for (const execution of executions) {
    const { orderId, symbol, action } = execution;
    const key = `${orderId}:${symbol}:${action}`;
    const fills = fillsByKey.get(key);
    if (fills) fills.push(execution);
    else fillsByKey.set(key, [execution]);
  }

  const groups = [...fillsByKey].map(([rowKey, fills]): DailyTradeGroup => {
    const sum = (read: (fill: BrokerExecution) => number) =>
      fills.reduce((total, fill) => total + read(fill), 0);
    const times = fills.map(({ execTime }) => parseBrokerTime(execTime) ?? 0);
    const quantity = sum((fill) => fill.quantity);
    const commission = sum((fill) => fill.commission ?? 0);
    const realizedPnL = sumKnown(fills.map((fill) => fill.realizedPnL));
    return {
      rowKey,
      symbol: fills[0].symbol,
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

/** What the broker doesn't tell is null; a day without trades has won and lost nothing. */
export interface DayTotals {
  closingCount: number;
  /** In percent of the closing orders. */
  winRate: number | null;
  commission: number;
  /** Of the closing orders. */
  realizedPnL: number | null;
  /** Of the whole day, what was paid for opening included. */
  netPnL: number | null;
}

export function sumUpDay(groups: DailyTradeGroup[]): DayTotals {
  const results = groups.map(({ realizedPnL }) => realizedPnL);
  const closed = groups
    .filter(({ isClosing }) => isClosing)
    .map(({ realizedPnL }) => realizedPnL ?? 0);
  const wins = closed.filter((result) => result > 0);
  const totals = {
    closingCount: closed.length,
    winRate: closed.length > 0 ? (wins.length / closed.length) * 100 : 0,
    commission: groups.reduce((total, { commission }) => total + commission, 0),
    realizedPnL: sumKnown(closed) ?? 0,
    netPnL: sumKnown(results) ?? 0,
  };
  const isUntold = results.length > 0 && results.every((result) => result === null);
  return isUntold ? { ...totals, winRate: null, realizedPnL: null, netPnL: null } : totals;
}

/** Where an order came from, by the words in its reference; the first that fits counts. */
const tags = [
  { words: ['TP'], text: 'TP', tone: 'gain' },
  { words: ['SL', 'BREAKEVEN'], text: 'SL', tone: 'loss' },
  { words: ['MAX', 'BRACKET_FAIL'], text: 'MAX', tone: 'warn' },
  { words: [''], text: 'MAN', tone: 'neutral' },
] as const;

export function tagOf(orderRef: string) {
  // A strategy's reference may contain such letters by chance, as in TSLA. Only its ending counts.
  const reference = orderRef
    .toUpperCase()
    .replace(/^(?:PYSTRAT-|STRATEGY:).*?(?=(?:-TP|-SL)?$)/, '');
  return tags.find(({ words }) => words.some((word) => reference.includes(word))) ?? tags[3];
}
