import { CircleAlert, ClipboardList, Layers } from 'lucide-react';
import { memo, useState, type ReactNode } from 'react';
import type { BrokerOrder, BrokerPosition, OrderId } from '../../../shared/broker-records';
import { brokerTraits } from '../../../shared/broker-traits';
import { isSameSymbol } from '../../../shared/symbols';
import { nameAccount, type AccountView, type DailyTradesView } from '../../foundation/api';
import { absentFigure } from '../../foundation/format';
import { useI18n, WrittenText } from '../../foundation/i18n';
import { EmptyState, Spinner, Tabs } from '../../foundation/ui';
import type { OrderEditRequest } from '../types';
import { toEditRequest } from '../working-orders';
import { OpenOrderCard } from './order-card';
import { PositionCard } from './position-card';
import { computePositionFigures } from './position-figures';
import { RefusedOrderCard } from './refused-order-card';
import { symbolOf, usePreviousCloses, type PreviousCloseSources } from './use-previous-closes';

interface OpenPositionsPanelProps extends PreviousCloseSources {
  onSelectSymbol: (symbol: string) => void;
  selectedSymbol: string | null;
  /** Null until loaded. */
  externalSnapshot: AccountView | null;
  externalSnapshotLoading?: boolean;
  externalSnapshotError?: string | null;
  /** Orders that can still fill; null until loaded. */
  externalOrders?: BrokerOrder[] | null;
  /** Why the orders can't be read now. Those in the list may have changed since. */
  ordersError?: string | null;
  /** The reading that the orders are from; null until loaded. */
  trades: DailyTradesView | null;
  marketPricesBySymbol: Readonly<Record<string, number>>;
  onEditOrder?: (order: OrderEditRequest) => void;
  onOrderCancelled: (orderId: OrderId) => void;
}

const noOrders: BrokerOrder[] = [];
const noPositions: AccountView['positions'] = [];

/** The open positions and working orders of the account. */
export function OpenPositionsPanel({
  onSelectSymbol,
  selectedSymbol,
  externalSnapshot,
  externalSnapshotLoading = false,
  externalSnapshotError = null,
  externalOrders: loadedOrders = noOrders,
  ordersError = null,
  trades,
  marketPricesBySymbol,
  onEditOrder,
  onOrderCancelled,
  ...closeSources
}: OpenPositionsPanelProps) {
  const { t } = useI18n();
  const [tab, setTab] = useState<'positions' | 'orders'>('positions');
  const positions = externalSnapshot?.positions ?? noPositions;
  const findClose = usePreviousCloses(positions, closeSources);
  const externalOrders = loadedOrders ?? noOrders;
  const isSelected = (item: { symbol: string }) => isSameSymbol(item.symbol, selectedSymbol ?? '');
  // Those of the selected symbol first.
  const orders = externalOrders.toSorted(
    (one, other) => Number(isSelected(other)) - Number(isSelected(one)),
  );

  const spinner = (
    <div className="grid h-32 place-items-center">
      <Spinner label={t('portfolio.loading')} />
    </div>
  );
  const describeError = (title: string, error: string) => (
    <div role="alert">
      <EmptyState icon={<CircleAlert size={18} />} title={title}>
        <WrittenText>{error}</WrittenText>
      </EmptyState>
    </div>
  );

  /** Shown in place of both lists, unless null. */
  function describeTrouble(): ReactNode {
    if (externalSnapshotLoading && positions.length === 0 && orders.length === 0) return spinner;
    return externalSnapshotError && describeError(t('portfolio.loadError'), externalSnapshotError);
  }

  /** An unread list isn't an empty one: the user would send its orders again. */
  function describeNoOrders(): ReactNode {
    if (ordersError) return null;
    return loadedOrders === null ? (
      spinner
    ) : (
      <EmptyState icon={<ClipboardList size={18} />} title={t('portfolio.emptyOrdersTitle')}>
        {t('portfolio.emptyOrdersBody')}
      </EmptyState>
    );
  }

  const countUnprotected = ({ symbol }: BrokerPosition): number =>
    (trades?.missingExits ?? [])
      .filter((exit) => exit.role === 'stop-loss' && isSameSymbol(exit.symbol, symbol))
      .reduce((sum, { quantity }) => sum + quantity, 0);

  const positionCards = positions.map((position) => {
    const symbol = symbolOf(position);
    return (
      <PositionCard
        key={symbol}
        position={position}
        figures={computePositionFigures(position, {
          livePrice: marketPricesBySymbol[symbol],
          previousClose: findClose(position),
          fills: trades && trades.executions,
        })}
        unprotected={countUnprotected(position)}
        isSelected={isSelected(position)}
        onSelect={() => onSelectSymbol(symbol)}
      />
    );
  });

  const findTwin = ({ orderId, parentId }: BrokerOrder) =>
    trades?.broker && brokerTraits[trades.broker].cancelsLegsTogether && parentId !== null
      ? orders.find((other) => other.parentId === parentId && other.orderId !== orderId)
      : undefined;

  const refusedCards = trades?.refusedOrders.map((order) => (
    <RefusedOrderCard key={order.orderId} order={order} />
  ));
  const orderCards = orders.map((order) => {
    const edit = toEditRequest(order);
    return (
      <OpenOrderCard
        key={order.orderId}
        order={order}
        account={nameAccount(trades)}
        hasExits={externalOrders.some(({ parentId }) => parentId === order.orderId)}
        twin={findTwin(order)}
        isSelected={isSelected(order)}
        onSelect={() => onSelectSymbol(order.symbol)}
        onEdit={
          onEditOrder &&
          edit &&
          (() => {
            onSelectSymbol(order.symbol);
            onEditOrder(edit);
          })
        }
        onCancelled={() => onOrderCancelled(order.orderId)}
      />
    );
  });

  const list = (cards: ReactNode[], empty: ReactNode) =>
    describeTrouble() ||
    (cards.length > 0 ? <div className="flex flex-col gap-1 p-1">{cards}</div> : empty);

  return (
    <Tabs
      label={t('portfolio.title')}
      className="overflow-clip rounded-md border border-line bg-card shadow-card"
      selected={tab}
      onSelect={setTab}
      tabs={[
        {
          id: 'positions',
          label: t('portfolio.positionsTab', { count: positions.length }),
          content: list(
            positionCards,
            <EmptyState icon={<Layers size={18} />} title={t('portfolio.emptyPositionsTitle')}>
              {t('portfolio.emptyPositionsBody')}
            </EmptyState>,
          ),
        },
        {
          id: 'orders',
          label: t('portfolio.ordersTab', { count: loadedOrders ? orders.length : absentFigure }),
          content: (
            <>
              {ordersError && describeError(t('portfolio.ordersNotLoaded'), ordersError)}
              {list([...orderCards, ...(refusedCards ?? [])], describeNoOrders())}
            </>
          ),
        },
      ]}
    />
  );
}

/** Memoized: renders only when its props change. */
export const MemoPositionsPanel = memo(OpenPositionsPanel);
