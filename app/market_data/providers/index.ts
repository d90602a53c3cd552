import type { MarketDataProvider } from '../types';
import { AlpacaHistoricalDataProvider } from './alpaca';
import { createHistoricalFetcher } from './historical-fetcher';
import { IbMarketDataProvider } from './ib';
import { createIbRealtimeStream } from './ib-stream';
import { YahooMarketDataProvider } from './yahoo';
import { createYahooRealtimeStream } from './yahoo-stream';

/** All providers, in the order of the status report. They share one pool of IB client ids. */
export function createMarketDataProviders(
  streams = { ib: createIbRealtimeStream, yf: createYahooRealtimeStream },
): MarketDataProvider[] {
  const fetchBars = createHistoricalFetcher();
  return [
    new IbMarketDataProvider({ fetchBars, createStream: streams.ib }),
    new YahooMarketDataProvider({ fetchBars, createStream: streams.yf }),
    new AlpacaHistoricalDataProvider(fetchBars),
  ];
}
