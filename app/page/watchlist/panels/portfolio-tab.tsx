import { useCallback } from 'react';
import { AccountOverviewPanel, MemoPositionsPanel } from '../../trading';
import { markOrderCancelled } from '../broker/daily-trades';
import { useDesk } from '../desk/desk';
import { useStore } from '../desk/store';
import { selectSymbol } from '../list/select-symbol';
import { fetchRegularCloseSummary } from '../quotes/regular-close';
import { editOrder } from './workspace-actions';

/** The account with its positions and orders. */
export function PortfolioTab() {
  const desk = useDesk();
  const broker = useStore(desk.broker, (state) => state);
  const selectedSymbol = useStore(desk.list, (state) => state.selectedSymbol);
  const select = useCallback((symbol: string) => selectSymbol(desk, symbol), [desk]);
  const account = {
    externalSnapshot: broker.account,
    externalSnapshotLoading: broker.isAccountLoading,
    externalSnapshotError: broker.accountError,
  };
  return (
    <div className="flex flex-col gap-3 p-3">
      <AccountOverviewPanel {...account} />
      <MemoPositionsPanel
        {...account}
        onSelectSymbol={select}
        selectedSymbol={selectedSymbol}
        externalOrders={broker.activeOrders}
        marketPricesBySymbol={broker.marketPrices}
        previousClosesBySymbol={broker.previousCloses}
        fetchPreviousClose={fetchRegularCloseSummary}
        onEditOrder={(order) => editOrder(desk, order)}
        onOrderCancelled={(orderId) => markOrderCancelled(desk, orderId)}
      />
    </div>
  );
}
