/** Whether a strategy has sent what it is to send, or the user is told why not. */
import type { Evidence } from '.';
import { listStrategyOrders, type StrategyOrder } from './strategy-orders';

interface Owner {
  id: string;
  symbol: string;
}

const isOf = ({ id, symbol }: Owner, { strategyId, sent }: StrategyOrder) =>
  strategyId === id && sent.symbol === symbol;

/** Whether exits that wait at the broker, such as for the market to open, close all whole shares. */
function isClosing(evidence: Evidence, symbol: string): boolean {
  const shares = listStrategyOrders(evidence)
    .flatMap(({ isEntry, sent, group }) => (isEntry || sent.symbol !== symbol ? [] : group))
    .filter(({ isOpen, stopPrice }) => isOpen && stopPrice === null)
    .reduce((sum, { quantity, filled }) => sum + quantity - filled, 0);
  const { quantity: held } = evidence.ledger.holdings.get(symbol) ?? { quantity: 0 };
  return shares > 0 && Math.abs(held) - shares < 1;
}

/** What windows show of orders that nobody has sent, or of what the strategy waits for. */
const isTold = ({ computer }: Evidence, { id, symbol }: Owner, isExit: boolean) =>
  computer.windows.some(
    (window) =>
      window.listRuns().some(({ strategy, waitsFor }) => strategy.id === id && waitsFor !== null) ||
      [
        ...window.listApprovals(),
        ...window.listFailures(),
        ...window
          .listRecords()
          .filter(({ status }) => ['rejected', 'expired', 'error'].includes(status)),
      ].some(
        (record) =>
          record.strategyId === id &&
          record.symbol === symbol &&
          (record.payload.intent === 'exit') === isExit,
      ),
  );

/** Whether a strategy has sent an exit since, or a window shows what became of it. */
export const isExitHandled = (evidence: Evidence, owner: Owner, since: number): boolean =>
  listStrategyOrders(evidence).some(
    (order) => isOf(owner, order) && !order.isEntry && order.matchedAt >= since,
  ) ||
  isClosing(evidence, owner.symbol) ||
  isTold(evidence, owner, true);

/** Whether an entry of the strategy can still fill. */
export const isEntryOpen = (evidence: Evidence, owner: Owner): boolean =>
  listStrategyOrders(evidence).some(
    (order) =>
      isOf(owner, order) &&
      order.isEntry &&
      order.group.some(({ side, isOpen }) => isOpen && side === order.sent.side),
  );

/** Whether an entry works at the broker, or a window shows why there is none. */
export const isEntryHandled = (evidence: Evidence, owner: Owner): boolean =>
  isEntryOpen(evidence, owner) || isTold(evidence, owner, false);
