import { createHistoricalFetcher } from '../historical-fetcher';
import type { MarketDataProvider, RealtimeStream, RealtimeStreamHandlers } from '../types';
import { AlpacaHistoricalDataProvider } from './alpaca';
import { IbMarketDataProvider } from './ib';
import { YahooMarketDataProvider } from './yahoo';

type CreateStream = (handlers: RealtimeStreamHandlers) => RealtimeStream;

/** All providers, in the order of the status report. They share one row of IB client ids. */
export function createMarketDataProviders(streams: {
  ib: CreateStream;
  yf: CreateStream;
}): MarketDataProvider[] {
  const fetchBars = createHistoricalFetcher();
  return [
    new IbMarketDataProvider({ fetchBars, createStream: streams.ib }),
    new YahooMarketDataProvider({ fetchBars, createStream: streams.yf }),
    new AlpacaHistoricalDataProvider({ fetchBars }),
  ];
}
