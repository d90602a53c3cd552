/*
 * Presents Yahoo Finance as a market data provider with two separate paths. Live quotes come from
 * the stream factory in the options. Historical bars come from the injected fetcher while its
 * script exists on disk, and otherwise straight from the chart service, so a missing script
 * changes the source instead of failing the request. In the health report, therefore, only the
 * stream depends on a file.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { APP_FILES_ROOT } from '../../python-runtime';
import type { HistoricalBarsRequest, ProviderBarsPayload } from '../../shared/historical-bars';
import type { MarketDataCapability, MarketDataMode } from '../../shared/market-data-providers';
import type { MarketDataProvider, RealtimeStream, RealtimeStreamHandlers } from '../types';
import { readYahooConfig } from './config';
import { HISTORICAL_DATA_FETCHER_SCRIPT, type HistoricalFetcher } from './historical-fetcher';
import { reportOn } from './self-report';
import { fetchYahooBars } from './yahoo-bars';

export const YAHOO_STREAM_SCRIPT = path.join(APP_FILES_ROOT, 'stream_yfinance_quotes.py');

export interface YahooProviderOptions {
  fetchBars: HistoricalFetcher;
  createStream: (handlers: RealtimeStreamHandlers) => RealtimeStream;
  /** If it is missing, the chart service is called directly and nothing is cached. */
  fetcherScript?: string;
  streamScript?: string;
}

/** Yahoo Finance: free for everyone, and the first choice for crypto pairs such as BTC-USD. */
export class YahooMarketDataProvider implements MarketDataProvider {
  readonly id = 'yf';
  readonly label = 'YF';
  readonly capabilities: MarketDataCapability[] = ['realtime', 'historical', 'delayed'];
  readonly dataMode: MarketDataMode;
  readonly dataDelay: number;
  readonly createRealtimeStream: YahooProviderOptions['createStream'];

  constructor(private readonly options: YahooProviderOptions) {
    // Read once here, so mode and delay stay fixed for the life of the provider.
    const { dataMode, delaySeconds } = readYahooConfig();
    this.dataMode = dataMode;
    this.dataDelay = delaySeconds;
    this.createRealtimeStream = options.createStream;
  }

  /**
   * Looks at the disk on each call. A missing stream script is listed as a missing file even
   * though historical bars still work.
   */
  health() {
    const { streamScript = YAHOO_STREAM_SCRIPT } = this.options;
    const hasStream = existsSync(streamScript);
    return {
      ...reportOn(this, { missingFiles: hasStream ? [] : [streamScript] }),
      /** Historical bars come from the chart service if the script is missing. */
      fetchAvailable: true,
      websocketBridgeAvailable: hasStream,
    };
  }

  getHistoricalBars(
    request: HistoricalBarsRequest,
    signal?: AbortSignal,
  ): Promise<ProviderBarsPayload> {
    // Checked per request, so a script that appears or vanishes takes effect without a restart.
    const { fetchBars, fetcherScript = HISTORICAL_DATA_FETCHER_SCRIPT } = this.options;
    return existsSync(fetcherScript)
      ? fetchBars(request, { providerId: this.id, signal })
      : fetchYahooBars(request, signal);
  }
}
