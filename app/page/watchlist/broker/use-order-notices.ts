/*
 * Turns the broker's trades into order notices, hides the closed ones and mirrors the rest in the
 * bell. Closing a notice goes one of two ways: by its events through the closed cards, or by its
 * id in the broker store. Both are read again on the next render.
 */
import { useEffect } from 'react';
import { useI18n } from '../../foundation/i18n';
import { showBellEntries } from '../../foundation/notifications';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { closeCard, useClosedCards } from '../strategies/closed-cards';
import { listOrderNotices, type NoticeText } from './order-notices';

/** Returns the notices that the user hasn't closed. */
export function useOrderNotices({ broker }: Desk): NoticeText[] {
  const { t } = useI18n();
  const trades = useStore(broker, (state) => state.trades);
  const closedIds = useStore(broker, (state) => state.closedNotices);
  const notices = listOrderNotices(t, trades, useClosedCards());
  // Runs after every render, so the length check matters: the store is set only if an id was
  // dropped, which ends the cycle of set and render.
  useEffect(() => {
    const openIds = closedIds.filter((closed) => notices.some(({ id }) => id === closed));
    // What comes again is news.
    if (openIds.length < closedIds.length) broker.set({ closedNotices: openIds });
  });
  return notices.filter(({ id }) => !closedIds.includes(id));
}

export function closeNotice({ broker }: Desk, { id, eventIds }: NoticeText): void {
  if (eventIds) eventIds.forEach(closeCard);
  else broker.set(({ closedNotices }) => ({ closedNotices: [...closedNotices, id] }));
}

/** Lists them in the bell, which is on every screen. */
export function useOrderNews(desk: Desk): void {
  const notices = useOrderNotices(desk);
  useEffect(() => {
    const path = '/watchlist';
    showBellEntries(
      'orders',
      notices.map(({ id, title, reason: text }) => ({ id: String(id), title, text, path })),
    );
  });
  // Kept apart from the effect above, so that the entries are emptied on unmount and not between
  // two updates.
  useEffect(() => () => showBellEntries('orders', []), []);
}
