import { useEffect } from 'react';
import type { AccountReply, DailyTradesReply } from '../../../shared/broker-records';
import { normalizeDailyTradesResponse, normalizePositionsResponse } from '../../foundation/api';
import { listen } from '../../foundation/live';
import { useStore } from '../../foundation/store';
import { findLeftoverExits } from '../../trading';
import type { Desk } from '../desk/desk';
import type { BrokerState } from '../desk/states';
import { applyAccount, loadAccount } from './account';
import { applyDailyTrades, loadDailyTrades } from './daily-trades';

const ACCOUNT_POLL_MS = 10_000;
const TRADES_POLL_MS = 60_000;
/** Positions and orders arrive one after the other, so they may contradict each other for a moment. */
const SETTLE_MS = 3_000;

const findLeftovers = ({ account, trades, activeOrders }: BrokerState) =>
  account && trades
    ? findLeftoverExits(
        { positions: account.positions, openOrders: activeOrders },
        trades.executions,
      )
    : [];

/**
 * Warns of exits that have too little left to close, once they have stayed for a while. A warning
 * that is shown changes and ends at once.
 */
function useLeftoverExits({ broker }: Desk): void {
  const key = useStore(broker, (state) =>
    findLeftovers(state)
      .map(({ order, quantity }) => [order.orderId, order.remaining, quantity].join(' '))
      .join(),
  );
  useEffect(() => {
    const found = findLeftovers(broker.get());
    broker.set(({ leftoverExits: shown }) => ({
      leftoverExits: found.filter(({ order }) =>
        shown.some((exit) => exit.order.orderId === order.orderId),
      ),
    }));
    if (!key) return;
    const timer = setTimeout(
      () => broker.set({ leftoverExits: findLeftovers(broker.get()) }),
      SETTLE_MS,
    );
    return () => clearTimeout(timer);
  }, [broker, key]);
}

/** Keeps the account and the day's orders up to date, also while the user is idle. */
export function useBroker(desk: Desk): void {
  useLeftoverExits(desk);
  useEffect(() => {
    void loadAccount(desk);
    void loadDailyTrades(desk);
    const timers = [
      setInterval(() => void loadAccount(desk, { silent: true }), ACCOUNT_POLL_MS),
      setInterval(() => void loadDailyTrades(desk), TRADES_POLL_MS),
    ];
    return () => timers.forEach(clearInterval);
  }, [desk]);

  // Reload the orders when a position changes, since not every broker pushes fills, and when the
  // account changes.
  const holdings = useStore(
    desk.broker,
    ({ account }) =>
      account &&
      [
        `${account.broker} ${account.tradingMode} ${account.accountKey}`,
        ...account.positions.map(({ symbol, position }) => `${symbol} ${position}`),
      ].join(),
  );
  useEffect(() => {
    if (holdings !== null) void loadDailyTrades(desk, { forceRefresh: true });
  }, [desk, holdings]);

  const socket = useStore(desk.connection, (connection) => connection.socket);
  useEffect(() => {
    if (!socket) return;
    const onAccount = (reply: AccountReply) => {
      if (reply.success) applyAccount(desk, normalizePositionsResponse(reply));
    };
    const onTrades = (reply: DailyTradesReply) => {
      if (reply.success) applyDailyTrades(desk, normalizeDailyTradesResponse(reply));
    };
    /** Loads what was pushed while disconnected. */
    const catchUp = () => {
      void loadAccount(desk, { silent: true });
      void loadDailyTrades(desk);
    };
    return listen(socket, {
      'positions-updated': onAccount,
      'daily-trades-updated': onTrades,
      connect: catchUp,
    });
  }, [desk, socket]);
}
