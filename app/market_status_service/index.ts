export { registerMarketStatusRoute } from './service';
