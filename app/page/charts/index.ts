export { LiveCandleChart, type LevelLine } from './live-candle-chart';
export { MarketIntelligencePage } from './market/market-intelligence-page';
export { ScanError } from './market/panels/scan-error';
export { localizeLabel } from './market/texts/localize';
