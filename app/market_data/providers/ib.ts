/*
 * Offers Interactive Brokers data as one provider: historical bars through a queue, live bars
 * through a stream factory, and a status report. The queue decides when a historical request may
 * start, by slot and priority, and the injected fetcher then does the work. Streams bypass the
 * queue, as the factory is exposed unchanged. The status is worked out again at each call from the
 * port setting and the disk, so it follows changes without a new provider.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { isIbPortSet } from '../../ib-connection';
import { APP_FILES_ROOT } from '../../python-runtime';
import type { HistoricalBarsRequest, ProviderBarsPayload } from '../../shared/historical-bars';
import type {
  MarketDataCapability,
  MarketDataProviderSelfReport,
} from '../../shared/market-data-providers';
import type { MarketDataProvider, RealtimeStream, RealtimeStreamHandlers } from '../types';
import { readHistoricalFetchConfig } from './config';
import { HISTORICAL_DATA_FETCHER_SCRIPT, type HistoricalFetcher } from './historical-fetcher';
import { createRequestQueue } from './request-queue';
import { reportOn } from './self-report';

export const IB_STREAM_SCRIPT = path.join(APP_FILES_ROOT, 'stream_realtime_bars_multi.py');

const priorities = new Map([
  ['interactive', 100],
  ['high', 100],
  ['user', 100],
  ['chart', 100],
  ['background', -100],
  ['low', -100],
  ['preload', -100],
]);

/**
 * Case and outer spaces don't matter: ' Chart ' gives 100. Unknown words such as 'urgent' and
 * missing ones give 0, between chart and background work. A nonempty `priority` hides
 * `requestPriority`, even if the map doesn't know it.
 */
function historicalRequestPriority({ priority, requestPriority }: HistoricalBarsRequest): number {
  return priorities.get((priority || requestPriority || '').trim().toLowerCase()) ?? 0;
}

export interface IbProviderOptions {
  fetchBars: HistoricalFetcher;
  createStream: (handlers: RealtimeStreamHandlers) => RealtimeStream;
  /** Script files that must exist. */
  scripts?: string[];
  concurrency?: number;
}

/** Interactive Brokers, through an IB Gateway or TWS on this machine. */
export class IbMarketDataProvider implements MarketDataProvider {
  readonly id = 'ib';
  readonly label = 'Interactive Brokers';
  readonly capabilities: MarketDataCapability[] = ['realtime', 'historical', 'fundamentals'];
  readonly dataMode = 'realtime';
  readonly dataDelay = 0;
  readonly createRealtimeStream: IbProviderOptions['createStream'];
  private readonly enqueue: ReturnType<typeof createRequestQueue>;

  constructor(private readonly options: IbProviderOptions) {
    // The limit is settled here, once, and the queue keeps it for the provider's lifetime.
    const { createStream, concurrency = readHistoricalFetchConfig().ibConcurrency } = options;
    this.createRealtimeStream = createStream;
    this.enqueue = createRequestQueue(concurrency);
  }

  health(): MarketDataProviderSelfReport {
    const { scripts = [IB_STREAM_SCRIPT, HISTORICAL_DATA_FETCHER_SCRIPT] } = this.options;
    return reportOn(this, {
      missingCredentials: isIbPortSet() ? [] : ['IB_PORT'],
      missingFiles: scripts.filter((script) => !existsSync(script)),
    });
  }

  getHistoricalBars(
    request: HistoricalBarsRequest,
    signal?: AbortSignal,
  ): Promise<ProviderBarsPayload> {
    // Wrapped in a function so that the fetch begins when the queue grants a slot. The signal goes
    // to both: the queue drops a request that still waits, and the fetcher receives the signal for
    // one that has started.
    const fetch = () => this.options.fetchBars(request, { providerId: this.id, signal });
    return this.enqueue(historicalRequestPriority(request), fetch, signal);
  }
}
