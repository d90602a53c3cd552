import { normalizeSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';
import type { StrategyFeedRequest } from '../../shared/python-strategy-feeds';
import { DEFAULT_BAR_SIZE } from '../config';
import type { DeployedStrategy } from '../types';

/** The bars that a deployment reads. The symbol may come out empty. */
export function feedRequestOf({
  symbol,
  barSize,
  deployment,
}: DeployedStrategy): StrategyFeedRequest {
  return {
    symbol: normalizeSymbol(symbol),
    barSize: readText(deployment.barSize || barSize).trim() || DEFAULT_BAR_SIZE,
    lookbackDays: deployment.lookbackDays,
    extendedHours: deployment.extendedHours !== false,
  };
}

export function keyForRequest(request: StrategyFeedRequest): string {
  const { symbol, barSize, extendedHours, lookbackDays } = request;
  return [symbol, barSize, extendedHours ? 'ext' : 'rth', lookbackDays].join('|');
}

export const deploymentKey = (strategy: DeployedStrategy) => keyForRequest(feedRequestOf(strategy));
