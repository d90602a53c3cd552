/** The part of the server that trading needs, wired as in `app/server.ts`. */
import {
  createBrokerPush,
  createBrokerRouter,
  createPositionExits,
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
import { answerApiErrors, serveLiveBars } from '../../../app/server-core';

type SimulationOptions = NonNullable<ConstructorParameters<typeof SimulationBrokerProvider>[0]>;

export interface ServerOptions {
  eventChannel: EventChannel;
  marketDataProviders: MarketDataProvider[];
  simulationStores: SimulationOptions['stores'];
}

export function startServer(options: ServerOptions) {
  const { eventChannel, marketDataProviders, simulationStores: stores } = options;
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
  const brokers = createBrokerRouter({ providers: { simulation } });
  const brokerPush = createBrokerPush({ router: brokers, eventChannel });
  const liveStreams = new MarketDataStreamManager({
    io: eventChannel,
    router: marketData,
    onMarketPrice: (price) => brokers.onMarketPrice(price),
    ...marketDataHooks,
  });
  serveLiveBars(eventChannel, { streams: liveStreams, router: marketData });

  application.use(parseJsonBodies());
  registerClientStrategyRoutes(application);
  registerBrokerRoutes(application, { router: brokers, push: brokerPush, ib });
  createPositionExits({
    router: brokers,
    push: brokerPush,
    missingExits: { add: () => undefined },
    readSignals: () => [],
    announce: announceStrategyOrder,
  }).registerRoute(application);
  registerSimulationRoutes(application, brokers);
  registerMarketDataRoutes(application, {
    router: marketData,
    getTradingPerformanceContext: () => ({}),
  });
  application.use(
    '/api',
    answerApiErrors(() => undefined),
  );
  return application;
}
