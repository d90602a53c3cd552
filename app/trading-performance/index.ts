export { createTradingPerformanceContext } from './context';
export { registerTradingPerformanceRoutes } from './routes';
