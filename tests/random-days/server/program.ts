/** The server as far as the day needs it: all that trades, without sign-in, settings and agents. */
import { registerClientStrategyRoutes } from '../../../app/client-strategies';
import { registerMarketDataRoutes, type MarketDataProvider } from '../../../app/market_data';
import { IbMarketDataProvider } from '../../../app/market_data/providers/ib';
import { createIbRealtimeStream } from '../../../app/market_data/providers/ib-stream';
import { createHttpApplication, parseJsonBodies } from '../../../app/platform/http-application';
import { answerApiErrors } from '../../../app/server-core';
import { createTradingServices, type TradingServicesOptions } from '../../../app/trading-services';

export interface ServerOptions extends Omit<
  TradingServicesOptions,
  'settings' | 'marketDataProviders'
> {
  source: MarketDataProvider;
  /** Whether Interactive Brokers sends the live prices, as long as it can. */
  hasIbPrices: boolean;
}

/** Nobody opens the settings in the course of a day. */
const settings: TradingServicesOptions['settings'] = {
  mergeSettings: () => undefined,
  assertSettingsReadable: () => undefined,
};

export function startServer({ source, hasIbPrices, ...options }: ServerOptions) {
  const { application } = createHttpApplication();
  const ib = new IbMarketDataProvider({
    fetchBars: (request) => source.getHistoricalBars(request),
    createStream: createIbRealtimeStream,
  });
  const marketDataProviders = hasIbPrices ? [ib, source] : [source];
  const trading = createTradingServices({
    settings,
    marketDataProviders,
    hasWindow: true,
    ...options,
  });
  application.use(parseJsonBodies());
  registerClientStrategyRoutes(application);
  trading.registerRoutes(application);
  registerMarketDataRoutes(application, {
    router: trading.marketData,
    getTradingPerformanceContext: () => ({}),
  });
  application.use(
    '/api',
    answerApiErrors(() => undefined),
  );
  trading.start();
  const followSettings = () => {
    trading.ib.followSettings('The settings have changed.');
    trading.refreshRuntime();
  };
  return { application, followSettings };
}
