import { normalizeBarSize } from '../../../shared/bar-sizes';
import type {
  LiveBarEvent,
  LiveBarStatus,
  LiveBarStatusEvent,
  LiveTickEvent,
} from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf } from '../../../shared/market-time';
import type { ApiSocket } from '../../foundation/api';
import { listen } from '../../foundation/live';
import { mergeLiveBar, mergeLivePrice } from '../bars/live-bars';
import type { Desk } from '../desk/desk';
import type { LiveStatus } from '../types';

const BETWEEN_CHANGES_MS = 250;

const statuses: Partial<Record<LiveBarStatus, LiveStatus>> = {
  connecting: 'connecting',
  streaming: 'streaming',
  error: 'error',
  stopped: 'error',
};

type Change = (bars: MarketBar[]) => MarketBar[];

/** Lets the chart's day go on with live bars and prices. Answers how to end that. */
export function followDay(
  { chart, subscriptions }: Desk,
  socket: ApiSocket,
  pair: { symbol: string; barSize: string },
): () => void {
  const { symbol } = pair;
  const barSize = normalizeBarSize(pair.barSize);
  let pending: Change[] = [];
  let newestAt: string | null = null;

  const timer = setInterval(() => {
    // What comes during a load goes onto the bars that it brings.
    if (pending.length === 0 || chart.get().isLoading) return;
    const changes = pending;
    pending = [];
    chart.set(({ bars }) => ({
      bars: changes.reduce((changed, change) => change(changed), bars),
      liveStatus: 'streaming',
      lastRealtimeUpdate: newestAt,
    }));
  }, BETWEEN_CHANGES_MS);

  const isMeant = (event: { symbol: string; barSize: string }) =>
    event.symbol === symbol && event.barSize === barSize;

  function take({ provider }: LiveBarEvent | LiveTickEvent, date: string, change: Change): void {
    chart.set({ provider });
    newestAt = date;
    pending.push(change);
  }
  const takeBar = (event: LiveBarEvent) => {
    if (!isMeant(event)) return;
    // Bars are made of trades alone: where one comes at night, the market is awake.
    chart.set({ isFrozen: false });
    take(event, event.bar.date, (bars) => mergeLiveBar(bars, event));
  };
  const takeTick = (event: LiveTickEvent) => {
    const { date, isFrozen } = chart.get();
    // A price may be that of the last trade, told again: at night, or before the first of the day.
    if (!isMeant(event) || isFrozen || etDateOf(event.tick.date) !== date) return;
    take(event, event.tick.date, (bars) => mergeLivePrice(bars, event));
  };
  const takeStatus = (event: LiveBarStatusEvent) => {
    if (!isMeant(event)) return;
    chart.set(({ liveStatus, provider }) => ({
      liveStatus: statuses[event.status] ?? liveStatus,
      provider: event.provider ?? provider,
    }));
  };

  const unfollow = subscriptions.follow([pair], (_pair, answer) => {
    if (answer.success) chart.set({ provider: answer.provider });
    else chart.set({ liveStatus: 'error' });
  });
  const stop = listen(socket, {
    'live-bar': takeBar,
    'live-tick': takeTick,
    'live-bar-status': takeStatus,
  });
  return () => {
    clearInterval(timer);
    unfollow();
    stop();
  };
}
