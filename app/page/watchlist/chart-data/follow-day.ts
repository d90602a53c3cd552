import { normalizeBarSize } from '../../../shared/bar-sizes';
import type { LiveBarEvent, LiveBarStatusEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf } from '../../../shared/market-time';
import type { ApiSocket } from '../../foundation/api';
import { listen } from '../../foundation/live';
import { mergeLiveBar, mergeLivePrice } from '../bars/live-bars';
import type { Desk } from '../desk/desk';
import { toLiveStatus } from '../desk/states';

const UPDATE_DELAY_MS = 250;

type Change = (bars: MarketBar[]) => MarketBar[];

/** Applies live bars and prices to the chart's day. Returns the stop function. */
export function followDay(
  { chart, subscriptions }: Desk,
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
    if (chart.get().isLoading) return schedule();
    const changes = pending;
    pending = [];
    chart.set(({ bars }) => ({
      bars: changes.reduce((changed, change) => change(changed), bars),
      liveStatus: 'streaming',
      lastRealtimeUpdate: newestAt,
    }));
  }
  function schedule(): void {
    timer ??= setTimeout(applyPending, UPDATE_DELAY_MS);
  }

  const isForChart = (event: { symbol: string; barSize: string }) =>
    event.symbol === symbol && event.barSize === barSize;

  function queueChange(
    { provider }: LiveBarEvent | LiveTickEvent,
    date: string,
    change: Change,
  ): void {
    chart.set({ provider });
    newestAt = date;
    pending.push(change);
    schedule();
  }
  const onBar = (event: LiveBarEvent) => {
    if (!isForChart(event)) return;
    // Bars contain only trades, so a bar at night means that the market is open.
    chart.set({ isFrozen: false });
    queueChange(event, event.bar.date, (bars) => mergeLiveBar(bars, event));
  };
  const onTick = (event: LiveTickEvent) => {
    const { date, isFrozen } = chart.get();
    // At night, or before the day's first trade, a tick may repeat the last price.
    if (!isForChart(event) || isFrozen || etDateOf(event.tick.date) !== date) return;
    queueChange(event, event.tick.date, (bars) => mergeLivePrice(bars, event));
  };
  const onStatus = (event: LiveBarStatusEvent) => {
    if (!isForChart(event)) return;
    chart.set(({ liveStatus, provider }) => ({
      liveStatus: event.status === 'idle' ? liveStatus : toLiveStatus(event.status),
      provider: event.provider ?? provider,
    }));
  };

  const unfollow = subscriptions.follow([pair], (_pair, reply) => {
    if (reply.success) chart.set({ provider: reply.provider });
    else chart.set({ liveStatus: 'error' });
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
