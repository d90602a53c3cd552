export { collectFills } from './collect-fills';
export { readTradeStoreConfig } from './config';
export {
  createLocalTradeStoreService,
  NEWEST,
  STORE_NAMES,
  type LocalTrades,
  type LocalTradeStore,
  type TradePeriod,
} from './service';
