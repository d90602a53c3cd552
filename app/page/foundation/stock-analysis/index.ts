export {
  readStockAnalysisCache,
  saveStockAnalysisCache,
  stockAnalysisCacheKey,
  type StockAnalysisCacheEntry,
} from './analysis-cache';
export {
  biasTones,
  formatAnalysisPrice,
  levelTones,
  strengthTones,
  translateAnalysisLabel,
} from './analysis-look';
export {
  barsOfLastDay,
  formatCompactVolume,
  priceChartRanges,
  priceChartTypes,
} from './price-chart';
