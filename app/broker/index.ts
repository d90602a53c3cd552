export type * from './types';
export { readBrokerMeta } from './broker-meta';
export { getBrokerConfig } from './config';
export type * from './providers/ib/commands';
export { createBrokerPush, type BrokerPush } from './push';
export { BrokerRouter } from './router';
export { registerBrokerRoutes } from './routes';
