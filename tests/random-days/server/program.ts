/** The server as far as the day needs it: all that trades, without sign-in, settings and agents. */
import { registerClientStrategyRoutes } from '../../../app/client-strategies';
import { registerMarketDataRoutes } from '../../../app/market_data';
import { createHttpApplication, parseJsonBodies } from '../../../app/platform/http-application';
import { answerApiErrors } from '../../../app/server-core';
import { createTradingServices, type TradingServicesOptions } from '../../../app/trading-services';

export type ServerOptions = Omit<TradingServicesOptions, 'settings'>;

/** Nobody opens the settings in the course of a day. */
const settings: TradingServicesOptions['settings'] = {
  mergeSettings: () => undefined,
  assertSettingsReadable: () => undefined,
};

export function startServer(options: ServerOptions) {
  const { application } = createHttpApplication();
  const trading = createTradingServices({ settings, ...options });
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
