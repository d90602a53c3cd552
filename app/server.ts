/**
 * The local API server. Loading this file builds every service once, registers the routes of every
 * area and begins to listen.
 */
import path from 'node:path';
import { createAiProviderCatalog } from './ai-provider-config';
import { AiIntegrationService, registerAiServiceRoutes } from './ai_service';
import { openAppSettings } from './app-settings';
import { createBetaAllowlist, createFirebaseAuthMiddleware, readAuthConfig } from './auth';
import { registerBriefingRoutes } from './briefings';
import { getBrokerConfig, resolveAlpacaTestTarget } from './broker';
import {
  stopAtEnd,
  registerAccountRoute,
  registerHealthRoute,
  registerHomeRoute,
  registerProviderStatusRoute,
  registerSettingsRoutes,
  applyProjectVariables,
  readServerConfig,
  admitOrigins,
  answerApiErrors,
  createOriginCheck,
  guardApi,
  openPageBuild,
} from './server-core';
import { readIbAddress } from './ib-connection';
import { collectFills, createLocalTradeStoreService } from './local_trade_store_service';
import { createMarketDataProviders, registerMarketDataRoutes } from './market_data';
import { registerMarketStatusRoute } from './market_status_service';
import { registerOnboardingRoutes } from './onboarding-probes';
import {
  createYfOpportunityScannerService,
  readScannerConfig,
  registerScannerRoutes,
  serveScannerAlerts,
} from './opportunity_scanner_yf_service';
import { hasAppWindow } from './platform/app-window';
import { endAllProcesses } from './platform/child-process';
import { createEventChannel } from './platform/event-channel';
import { createHttpApplication, parseJsonBodies } from './platform/http-application';
import { listenOnLoopback } from './platform/listening';
import { createLogger } from './platform/logger';
import { claimDataFolder } from './platform/server-instance';
import { removeAbandonedFiles } from './platform/temporary-files';
import {
  APP_DATA_ROOT,
  APP_ROOT,
  APP_USER_DATA_ROOT,
  resolveRuntimeDataPath,
} from './python-runtime';
import { readRealtimeNewsFeedItems, registerRealtimeNewsRoutes } from './realtime_news';
import { createStockResearchService, readResearchConfig } from './stock-research-service';
import { registerStrategyLabServer } from './strategy_studio_server';
import { registerSymbolAnalysisRoutes } from './symbol-analysis';
import { createTelemetry, readAppVersion } from './telemetry';
import {
  createTradingPerformanceContext,
  registerTradingPerformanceRoutes,
} from './trading-performance';
import { createTradingServices } from './trading-services';

// Settings come first: everything after them reads the environment.
const settings = openAppSettings();
settings.applySavedSettingsToEnv();
applyProjectVariables();
const { port, pagePorts, localCloud } = readServerConfig();
const serverId = await claimDataFolder(APP_DATA_ROOT, port);

// Who may call
const auth = readAuthConfig();
const betaAccess = createBetaAllowlist({ filePaths: auth.betaAllowlistFiles });
createLogger('BetaAccess').info('Allowlist status:', JSON.stringify(betaAccess.describe()));
const checkToken = createFirebaseAuthMiddleware({ projectId: auth.projectId, betaAccess });

// One port for the page, the API and the event channel
const { application, httpServer } = createHttpApplication();
const isAllowedOrigin = createOriginCheck(pagePorts);
const eventChannel = createEventChannel({ httpServer, isAllowedOrigin });

// Services, each after those that it uses
const appVersion = readAppVersion(APP_ROOT);
const telemetry = createTelemetry({
  appVersion,
  errorEndpoint: auth.firebase.telemetryErrorEndpoint,
});
const trading = createTradingServices({
  settings,
  eventChannel,
  marketDataProviders: createMarketDataProviders(),
  hasWindow: hasAppWindow(),
});
const { ib, brokers, marketData, refreshRuntime } = trading;
const aiIntegrationService = new AiIntegrationService({
  runLogFile: resolveRuntimeDataPath('logs', 'ai_runs.jsonl'),
});
const aiProviders = createAiProviderCatalog();
const stockResearch = createStockResearchService({
  config: readResearchConfig(appVersion ?? 'dev'),
  marketData,
  aiIntegrationService,
  readRealtimeNewsFeedItems,
  getIbAddress: readIbAddress,
});
const scanner = createYfOpportunityScannerService(readScannerConfig());
serveScannerAlerts(eventChannel, scanner);
const tradeStore = createLocalTradeStoreService({ ib });
const getTradingPerformanceContext = createTradingPerformanceContext({
  brokers,
  store: tradeStore,
});

// Open to every page and program of this computer
const page = openPageBuild(path.join(APP_ROOT, 'build'), localCloud);
application.use(admitOrigins(isAllowedOrigin));
application.use(parseJsonBodies());
page.serveFiles(application);
registerHealthRoute(application, serverId);
telemetry.registerRoute(application);
registerMarketStatusRoute(application);

// For signed-in users. Where two routes could answer a request, the earlier one does.
application.use('/api', guardApi(checkToken));
registerAccountRoute(application);
registerSettingsRoutes(application, {
  settings,
  followIbSettings: ib.followSettings,
  refreshRuntime,
});
registerOnboardingRoutes(application, {
  settings,
  resolveAlpacaTestTarget,
  followIbSettings: ib.followSettings,
  noteIbTradingMode: ib.noteTradingMode,
  refreshRuntime,
});
registerStrategyLabServer({ app: application, aiProviders });
trading.registerRoutes(application);
registerProviderStatusRoute(application, marketData);
registerHomeRoute(application);
registerAiServiceRoutes(application, aiIntegrationService);
registerSymbolAnalysisRoutes(application, { aiIntegrationService, aiProviders });
registerBriefingRoutes(application, { aiIntegrationService, aiProviders });
registerRealtimeNewsRoutes(application, { settings });
registerScannerRoutes(application, scanner);
stockResearch.registerRoutes(application);
registerTradingPerformanceRoutes(application, getTradingPerformanceContext);
registerMarketDataRoutes(application, { router: marketData, getTradingPerformanceContext });

// What no route has answered
application.use('/api', answerApiErrors(telemetry.reportRouteError));
page.serveAddresses(application);

stopAtEnd(httpServer, [
  ...trading.stops,
  endAllProcesses,
  // Its connections never end by themselves. The pages look for the next server.
  () => eventChannel.engine.close(),
]);
await listenOnLoopback(httpServer, port);
createLogger('Server').info(`Server running on port ${port}`);
trading.start();
const isIbActive = () => getBrokerConfig().activeBroker === 'ib';
// Each start of a program blocks the server for some 60 ms, which the window's first requests need.
setTimeout(() => {
  if (isIbActive()) void ib.findPort();
}, 1_000).unref();
collectFills({ ib, store: tradeStore, isActive: isIbActive });
// Starts up to six programs, twice a day: after the window has been drawn.
setTimeout(() => void aiProviders.warmAiProviderCatalogCache(), 30_000).unref();
for (const folder of new Set([APP_DATA_ROOT, APP_USER_DATA_ROOT]))
  void removeAbandonedFiles(folder);
