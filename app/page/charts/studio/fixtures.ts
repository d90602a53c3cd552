/** Bars and a scripted server for the studio's tests and bench. */
import type { MarketBar } from '../../../shared/market-bars';
import type { ApiSocket } from '../../foundation/api';
import type { BarsApi } from './state/historical-load';
import { createStudio } from './state/studio';

/** Bars a minute apart that close at the given prices, each opening at the close before it. */
export function barsOf(closes: number[], start = '2025-03-04T14:30:00Z'): MarketBar[] {
  return closes.map((close, index) => {
    const open = closes[index - 1] ?? close;
    const date = new Date(Date.parse(start) + index * 60_000).toISOString();
    const [high, low] = [Math.max(open, close) + 1, Math.min(open, close) - 1];
    return { date, open, high, low, close, volume: 100 };
  });
}

type Listener = (event: unknown) => void;

/**
 * A connected studio on March 4, 2025. Its fake server returns `server.reply`, or throws it if it
 * is an error.
 */
export function openStudio(data: MarketBar[] = [], time = '2025-03-04T18:00:00Z') {
  const listeners = new Map<string, Listener[]>();
  const server = {
    reply: { data } as object,
    requests: [] as object[],
    sent: [] as string[],
    acknowledgements: [] as Listener[],
    emit: (name: string, event?: unknown) => listeners.get(name)?.forEach((one) => one(event)),
  };
  async function answer(request: { date?: string; barSize?: string }): Promise<never> {
    server.requests.push(request);
    if (server.reply instanceof Error) throw server.reply;
    return { success: true, mode: 'live', request, ...request, ...server.reply } as never;
  }
  const api: BarsApi = {
    getTradingMonitorOhlc: (_symbol, date, request) => answer({ date, ...request }),
    getHistoricalBarsForBacktest: (_symbol, request) => answer(request),
  };
  const socket = {
    connected: true,
    on: (name: string, one: Listener) => listeners.set(name, [...(listeners.get(name) ?? []), one]),
    emit(name: string, { symbol }: { symbol: string }, acknowledge?: Listener) {
      server.sent.push(`${name} ${symbol}`);
      if (acknowledge) server.acknowledgements.push(acknowledge);
    },
  };
  const now = () => Date.parse(time);
  const studio = createStudio({ symbol: 'SOXL', date: '', mode: 'historical' }, api, now);
  studio.connect(socket as unknown as ApiSocket);

  async function run(controls: Parameters<typeof studio.setControls>[0] = {}) {
    studio.setControls(controls);
    await studio.runChartAction();
    return studio.store.get();
  }
  return { studio, server, run, state: studio.store.get };
}
