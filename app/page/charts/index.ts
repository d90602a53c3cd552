export { LiveCandleChart, type LevelLine } from './live-candle-chart';
export { formatPriceTime } from './market/figures';
export { MarketIntelligencePage } from './market/market-intelligence-page';
export { localizeLabel } from './market/texts/localize';
