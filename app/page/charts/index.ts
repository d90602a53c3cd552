export { LiveCandleChart, type LevelLine } from './live-candle-chart';
export { MarketIntelligencePage } from './market/market-intelligence-page';
export { ScanError } from './market/panels/scan-error';
export { bilingualStrings, localeForLanguage, pickByLanguage } from './market/texts/bilingual';
export { localizeLabel } from './market/texts/localize';
