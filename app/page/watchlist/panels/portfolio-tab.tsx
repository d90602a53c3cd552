import { Download } from 'lucide-react';
import { useMemo } from 'react';
import type { OrderId } from '../../../shared/broker-records';
import { translateCodedText, useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Button } from '../../foundation/ui';
import { AccountOverviewPanel, MemoPositionsPanel, type OrderEditRequest } from '../../trading';
import { markOrderCancelled } from '../broker/daily-trades';
import { toListedSymbol, usePositionPrices } from '../broker/position-prices';
import { useDesk } from '../desk/desk';
import { selectSymbol } from '../list/select-symbol';
import { fetchCloseBeforeToday } from '../quotes/regular-close';
import { editOrder, importPortfolio } from './workspace-actions';

/** The account with its positions and orders. */
export function PortfolioTab() {
  const { t } = useI18n();
  const desk = useDesk();
  const broker = useStore(desk.broker, (state) => state);
  const prices = usePositionPrices(desk);
  const selectedSymbol = useStore(desk.list, (state) => state.selectedSymbol);
  /** Stable callbacks, so that only changed positions re-render. */
  const actions = useMemo(
    () => ({
      onSelectSymbol: (symbol: string) => selectSymbol(desk, toListedSymbol(desk, symbol)),
      onEditOrder: (order: OrderEditRequest) => editOrder(desk, order),
      onOrderCancelled: (orderId: OrderId) => markOrderCancelled(desk, orderId),
      fetchPreviousClose: (symbol: string) =>
        desk.readInBackground(symbol, () => fetchCloseBeforeToday(symbol)),
    }),
    [desk],
  );
  const { trades } = broker;
  const account = {
    externalSnapshot: broker.account,
    externalSnapshotLoading: broker.isAccountLoading,
    externalSnapshotError: broker.accountError && translateCodedText(t, broker.accountError),
  };
  return (
    <div className="flex flex-col gap-3 p-3">
      {broker.account?.tradingMode === 'simulation' && (
        <Button icon={<Download size={14} />} onClick={() => importPortfolio(desk)}>
          {t('watchlist.portfolio.importPortfolio')}
        </Button>
      )}
      <AccountOverviewPanel {...account} marketPricesBySymbol={prices.marketPricesBySymbol} />
      <MemoPositionsPanel
        {...account}
        {...actions}
        {...prices}
        selectedSymbol={selectedSymbol}
        externalOrders={trades && broker.activeOrders}
        ordersError={broker.tradesError && translateCodedText(t, broker.tradesError)}
        trades={trades}
      />
    </div>
  );
}
