/** The part of the server that trading needs, wired as in `app/server.ts`. */
import {
  AlpacaBrokerProvider,
  createBrokerPush,
  createBrokerRouter,
  createMissingExits,
  createPositionExits,
  createStrategyRunnerFeeds,
  registerBrokerRoutes,
  registerSimulationRoutes,
  SimulationBrokerProvider,
} from '../../../app/broker';
import {
  announceStrategyOrder,
  registerClientStrategyRoutes,
} from '../../../app/client-strategies';
import { createIbConnection, followMarketData } from '../../../app/ib-connection';
import {
  createMarketDataRouter,
  MarketDataStreamManager,
  registerMarketDataRoutes,
  type MarketDataProvider,
} from '../../../app/market_data';
import type { EventChannel } from '../../../app/platform/event-channel';
import { createHttpApplication, parseJsonBodies } from '../../../app/platform/http-application';
import {
  createPythonStrategyRunner,
  listSignals,
  registerPythonStrategyLab,
  StrategyBarFeed,
} from '../../../app/python_strategy_lab';
import { MAX_SIGNALS } from '../../../app/shared/python-strategy-signals';
import { answerApiErrors, serveLiveBars } from '../../../app/server-core';

type SimulationOptions = NonNullable<ConstructorParameters<typeof SimulationBrokerProvider>[0]>;

export interface ServerOptions {
  eventChannel: EventChannel;
  marketDataProviders: MarketDataProvider[];
  simulationStores: SimulationOptions['stores'];
  /** Lab strategies take each of their signals for a fill, in place of asking the broker. */
  isLabModelled: boolean;
}

export function startServer(options: ServerOptions) {
  const { eventChannel, marketDataProviders, simulationStores: stores, isLabModelled } = options;
  const { application } = createHttpApplication();
  const ib = createIbConnection({
    settings: { readSavedSettings: () => ({}), writeSavedSettings: () => ({}) },
    refreshRuntime: () => liveStreams.refreshConfig(),
    onEvent: (event, payload) => brokerPush.handleIbEvent(event, payload),
    onChange: () => liveStreams.reconcileActiveProviders(),
  });
  const marketDataHooks = followMarketData(ib);
  const marketData = createMarketDataRouter({ providers: marketDataProviders, ...marketDataHooks });
  const simulation = new SimulationBrokerProvider({
    stores,
    onStateChanged: () => brokerPush.schedule(),
  });
  const missingExits = createMissingExits();
  const brokers = createBrokerRouter({
    missingExits,
    providers: { alpaca: new AlpacaBrokerProvider(), simulation },
  });
  const brokerPush = createBrokerPush({ router: brokers, eventChannel });
  const positionExits = createPositionExits({
    router: brokers,
    push: brokerPush,
    missingExits,
    readSignals: () => listSignals({ limit: MAX_SIGNALS }),
    announce: announceStrategyOrder,
  });
  const liveStreams = new MarketDataStreamManager({
    io: eventChannel,
    router: marketData,
    onMarketPrice: (price) => brokers.onMarketPrice(price),
    ...marketDataHooks,
  });
  const barFeed = new StrategyBarFeed({ marketDataRouter: marketData, streamManager: liveStreams });
  const strategyRunner = createPythonStrategyRunner({
    ...createStrategyRunnerFeeds({ barFeed, router: brokers }),
    ...(isLabModelled && { getAccount: undefined }),
    barFeed,
    onSignal: (signal) => eventChannel.emit('python-strategy-signal', signal),
  });
  serveLiveBars(eventChannel, { streams: liveStreams, router: marketData });

  application.use(parseJsonBodies());
  registerClientStrategyRoutes(application);
  registerPythonStrategyLab({ app: application, runner: strategyRunner });
  registerBrokerRoutes(application, { router: brokers, push: brokerPush, ib });
  positionExits.registerRoute(application);
  registerSimulationRoutes(application, brokers);
  registerMarketDataRoutes(application, {
    router: marketData,
    getTradingPerformanceContext: () => ({}),
  });
  application.use(
    '/api',
    answerApiErrors(() => undefined),
  );
  strategyRunner.start();
  void positionExits.start();
  return application;
}
