import { normalizeBarSize } from '../../../shared/bar-sizes';
import type { LiveBarEvent, LiveBarStatusEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf } from '../../../shared/market-time';
import type { ApiSocket } from '../../foundation/api';
import { listen } from '../../foundation/live';
import type { Store } from '../../foundation/store';
import { mergeLiveBar, mergeLivePrice } from '../bars/live-bars';
import type { Desk } from '../desk/desk';
import { toLiveStatus, type DayState } from '../desk/states';

const UPDATE_DELAY_MS = 250;

type Change = (bars: MarketBar[]) => MarketBar[];

/** Applies live bars and prices to a symbol's day. Returns the stop function. */
export function followDay(
  { subscriptions }: Desk,
  kept: Store<DayState>,
  socket: ApiSocket,
  pair: { symbol: string; barSize: string },
): () => void {
  const { symbol } = pair;
  const barSize = normalizeBarSize(pair.barSize);
  let pending: Change[] = [];
  let newestAt: string | null = null;

  let timer: ReturnType<typeof setTimeout> | undefined;

  function applyPending(): void {
    timer = undefined;
    // Updates received during a load are applied to the loaded bars.
    if (kept.get().isLoading) return schedule();
    const changes = pending;
    pending = [];
    kept.set(({ bars }) => ({
      bars: changes.reduce((changed, change) => change(changed), bars),
      lastRealtimeUpdate: newestAt,
    }));
  }
  function schedule(): void {
    timer ??= setTimeout(applyPending, UPDATE_DELAY_MS);
  }

  const isForDay = (event: { symbol: string; barSize: string }) =>
    event.symbol === symbol && event.barSize === barSize;

  function queueChange(
    { provider }: LiveBarEvent | LiveTickEvent,
    date: string,
    change: Change,
  ): void {
    // At once, since the stream may fail before the price is applied.
    kept.set({ provider, liveStatus: 'streaming' });
    // A bar is dated at its start, before the prices in it.
    if (date > (newestAt ?? '')) newestAt = date;
    pending.push(change);
    schedule();
  }
  const onBar = (event: LiveBarEvent) => {
    if (!isForDay(event)) return;
    // Bars contain only trades, so a bar at night means that the market is open.
    kept.set({ isFrozen: false });
    queueChange(event, event.bar.date, (bars) => mergeLiveBar(bars, event));
  };
  const onTick = (event: LiveTickEvent) => {
    const { date, isFrozen } = kept.get();
    // At night, or before the day's first trade, a tick may repeat the last price.
    if (!isForDay(event) || isFrozen || etDateOf(event.tick.date) !== date) return;
    queueChange(event, event.tick.date, (bars) => mergeLivePrice(bars, event));
  };
  const onStatus = (event: LiveBarStatusEvent) => {
    if (!isForDay(event)) return;
    kept.set(({ liveStatus, provider }) => ({
      liveStatus: event.status === 'idle' ? liveStatus : toLiveStatus(event.status),
      provider: event.provider ?? provider,
    }));
  };

  const unfollow = subscriptions.follow([pair], (_pair, reply) => {
    if (reply.success) kept.set({ provider: reply.provider });
    else kept.set({ liveStatus: 'error' });
  });
  const stop = listen(socket, {
    'live-bar': onBar,
    'live-tick': onTick,
    'live-bar-status': onStatus,
  });
  return () => {
    clearTimeout(timer);
    unfollow();
    stop();
  };
}
