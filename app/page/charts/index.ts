export { LiveCandleChart, type LevelLine } from './live-candle-chart';
export { formatPriceTime } from './market/figures';
export { MarketIntelligencePage } from './market/market-intelligence-page';
export { ScanError } from './market/panels/scan-error';
export { localizeLabel } from './market/texts/localize';
