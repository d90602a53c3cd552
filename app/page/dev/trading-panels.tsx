/**
 * The trading panels around a host of few lines, for the end-to-end tests: `servePanelPage` builds
 * it and signs its calls. In the app the workspace has its place.
 */
import '../styles.css';
import { StrictMode, useEffect, useMemo, useState } from 'react';
import { createRoot } from 'react-dom/client';
import type { BrokerOrder } from '../../shared/broker-records';
import {
  createApiSocket,
  fetchDailyTrades,
  fetchPositions,
  nameAccount,
  normalizeDailyTradesResponse,
  normalizePositionsResponse,
  type AccountView,
  type DailyTradesView,
} from '../foundation/api';
import { I18nProvider } from '../foundation/i18n';
import { Button, TextField } from '../foundation/ui';
import {
  AccountOverviewPanel,
  DailyTradesPanel,
  MemoPositionsPanel,
  TradingOrdersPanel,
  type OrderEditRequest,
  type OrderPrefill,
} from '../trading';

interface Quote {
  lastPrice: number;
  previousClose: number | null;
}

function useBroker() {
  const [account, setAccount] = useState<AccountView | null>(null);
  const [trades, setTrades] = useState<DailyTradesView | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [quotes, setQuotes] = useState<Record<string, Quote>>({});
  const [socket] = useState(createApiSocket);

  const read = () =>
    Promise.all([
      fetchPositions({ forceRefresh: true }).then(setAccount),
      fetchDailyTrades({ forceRefresh: true }).then(setTrades),
    ]).then(
      () => setError(null),
      (reason: Error) => setError(reason.message),
    );

  useEffect(() => {
    void read();
    const timer = setInterval(() => void read(), 10_000);
    socket.on('positions-updated', (reply) => setAccount(normalizePositionsResponse(reply)));
    socket.on('daily-trades-updated', (reply) => setTrades(normalizeDailyTradesResponse(reply)));
    socket.on('live-tick', ({ symbol, tick }) => {
      const { last_price: lastPrice, prevClose: previousClose } = tick;
      setQuotes((known) => ({ ...known, [symbol]: { lastPrice, previousClose } }));
    });
    socket.connect();
    return () => {
      clearInterval(timer);
      socket.off();
      socket.disconnect();
    };
  }, [socket]);

  return { account, trades, error, quotes, socket, read };
}

const noOrders: BrokerOrder[] = [];
const nothing = () => Promise.resolve(null);

function Desk() {
  const { account, trades, error, quotes, socket, read } = useBroker();
  const [entry, setEntry] = useState('AAPL');
  const [symbol, setSymbol] = useState('AAPL');
  const [orderToEdit, setOrderToEdit] = useState<OrderEditRequest | null>(null);
  const [orderPrefill, setOrderPrefill] = useState<OrderPrefill | null>(null);

  useEffect(() => {
    const subscribe = () =>
      socket.emit('subscribe-live-bars', { symbol, barSize: '1 min' }, () => {});
    if (socket.connected) subscribe();
    socket.on('connect', subscribe);
    return () => {
      socket.off('connect', subscribe);
    };
  }, [socket, symbol]);

  const prices = useMemo(
    () =>
      Object.fromEntries(Object.entries(quotes).map(([key, { lastPrice }]) => [key, lastPrice])),
    [quotes],
  );
  const closes = useMemo(
    () =>
      Object.fromEntries(
        Object.entries(quotes).map(([key, { previousClose }]) => [key, previousClose]),
      ),
    [quotes],
  );
  const { lastPrice = null, previousClose = null } = quotes[symbol] ?? {};
  const change = lastPrice !== null && previousClose ? lastPrice - previousClose : null;
  const held = account?.positions.find((position) => position.symbol === symbol)?.position;

  return (
    <div className="grid h-dvh grid-cols-[20rem_minmax(0,1fr)_clamp(352px,28.6vw,429px)]">
      <aside className="flex min-h-0 flex-col gap-3 overflow-y-auto border-r border-line p-3">
        <AccountOverviewPanel
          externalSnapshot={account}
          externalSnapshotError={error}
          marketPricesBySymbol={prices}
        />
        <MemoPositionsPanel
          onSelectSymbol={setSymbol}
          selectedSymbol={symbol}
          externalSnapshot={account}
          externalSnapshotLoading={account === null && error === null}
          externalSnapshotError={error}
          externalOrders={trades?.openOrders}
          trades={trades}
          marketPricesBySymbol={prices}
          previousClosesBySymbol={closes}
          fetchPreviousClose={nothing}
          onEditOrder={setOrderToEdit}
          onOrderCancelled={() => {}}
        />
      </aside>
      <main className="flex min-h-0 flex-col gap-3 overflow-y-auto p-3">
        <div className="flex items-end gap-2">
          <TextField label="Symbol" value={entry} onChange={setEntry} />
          <Button onClick={() => setSymbol(entry.toUpperCase())}>Show</Button>
          <Button
            onClick={() =>
              setOrderPrefill({
                symbol,
                side: 'sell',
                orderType: 'market',
                quantity: 5,
                stopLossPercent: 2,
                source: 'python_strategy_signal',
                strategySignalId: 'desk',
              })
            }
          >
            Signal
          </Button>
        </div>
        <DailyTradesPanel
          externalData={trades}
          externalLoading={trades === null && error === null}
          externalError={error}
          onRefresh={() => void read()}
        />
      </main>
      <aside className="min-h-0 overflow-y-auto border-l border-line bg-card">
        <TradingOrdersPanel
          symbol={symbol}
          lastPrice={lastPrice}
          isShown
          change={change}
          changePercent={change !== null && previousClose ? (change / previousClose) * 100 : null}
          getShownAccount={() => nameAccount(account)}
          openPositionQuantity={held ?? null}
          openOrders={trades?.openOrders ?? noOrders}
          orderToEdit={orderToEdit}
          onOrderEditComplete={() => setOrderToEdit(null)}
          orderPrefill={orderPrefill}
          onOrderPrefillConsumed={() => setOrderPrefill(null)}
        />
      </aside>
    </div>
  );
}

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <I18nProvider>
        <Desk />
      </I18nProvider>
    </StrictMode>,
  );
}
