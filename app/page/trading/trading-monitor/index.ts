export { TradingMonitor } from './trading-monitor';
