export type * from './types';
export { readBrokerMeta } from './broker-meta';
export { getBrokerConfig } from './config';
export { AlpacaBrokerProvider } from './providers/alpaca/provider';
export { createBrokerPush, type BrokerPush } from './push';
export { BrokerRouter } from './router';
export { registerBrokerRoutes } from './routes';
export { createStrategyRunnerFeeds } from './strategy-runner-feeds';
