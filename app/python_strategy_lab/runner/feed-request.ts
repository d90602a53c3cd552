import { normalizeSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';
import { DEFAULT_BAR_SIZE, DEFAULT_LOOKBACK_DAYS } from '../config';
import { positiveOr } from '../numbers';
import type { DeployedStrategy } from '../types';
import type { StrategyFeedRequest } from './types';

/** The bars that a deployment reads. The symbol may come out empty. */
export function feedRequestOf({
  symbol,
  barSize,
  deployment,
}: DeployedStrategy): StrategyFeedRequest {
  return {
    symbol: normalizeSymbol(symbol),
    barSize: readText(deployment.barSize || barSize).trim() || DEFAULT_BAR_SIZE,
    lookbackDays: positiveOr(deployment.lookbackDays, DEFAULT_LOOKBACK_DAYS),
    extendedHours: deployment.extendedHours !== false,
  };
}

export function keyForRequest(request: StrategyFeedRequest): string {
  const { symbol, barSize, extendedHours, lookbackDays } = request;
  return [symbol, barSize, extendedHours ? 'ext' : 'rth', lookbackDays].join('|');
}

export const deploymentKey = (strategy: DeployedStrategy) => keyForRequest(feedRequestOf(strategy));
