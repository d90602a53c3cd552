export { LiveCandleChart, type LevelLine } from './live-candle-chart';
export { MarketIntelligencePage } from './market/market-intelligence-page';
export { bilingualStrings, localeForLanguage, pickByLanguage } from './market/texts/bilingual';
export { localizeLabel } from './market/texts/localize';
