import {
  compareBarSizes,
  resolveCanonicalBarSize,
  type SupportedBarSize,
} from '../../../shared/bar-sizes';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { StrategyContext } from '../../../shared/strategy-context';
import { normalizeSymbol } from '../../../shared/symbols';
import { readText } from '../../../shared/value-readers';
import type { StrategyModule } from '../types';

/** Returns the bar sizes that a strategy reads: always "1 min", then the others, shortest first. */
export function listRequiredBarSizes(
  { definition }: ClientStrategyDocument,
  module?: StrategyModule,
): SupportedBarSize[] {
  const { primaryBarSize, requiredBarSizes = [] } = module?.metadata ?? {};
  const evaluationTime = readText(definition?.trigger?.evaluationTime);
  const named = [evaluationTime, primaryBarSize, ...requiredBarSizes].map(resolveCanonicalBarSize);
  const others = new Set(named.filter((barSize) => barSize !== null && barSize !== '1 min'));
  return ['1 min', ...[...others].sort(compareBarSizes)];
}

/**
 * Returns why a strategy can't be evaluated yet, or null if the history of every series that it
 * reads is loaded. With only a few live bars, any price would be the high of the day.
 */
export function findMissingBars(
  context: StrategyContext,
  contextSymbols: readonly string[],
  barSizes: readonly string[],
): CodedText | null {
  for (const symbol of [context.symbol, ...contextSymbols]) {
    const { barSeries = {}, missingBars = {} } = context.symbols[normalizeSymbol(symbol)] ?? {};
    const missing = barSizes.find((barSize) => barSize in missingBars || !(barSize in barSeries));
    if (missing) {
      return missingBars[missing] ?? codedText('HISTORY_LOADING', { symbol, barSize: missing });
    }
  }
  return null;
}
