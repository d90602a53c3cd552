export { PriceActionChart } from './price-chart/price-action-chart';
