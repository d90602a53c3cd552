import { normalizeSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';
import type { StrategyFeedRequest } from '../../shared/python-strategy-feeds';
import { DEFAULT_BAR_SIZE } from '../config';
import { positiveOr } from '../../shared/numbers';
import { defaultLookbackDays } from '../storage/lookback';
import type { DeployedStrategy } from '../types';

/** The bars that a deployment reads. The symbol may come out empty. */
export function feedRequestOf({
  symbol,
  barSize,
  deployment,
}: DeployedStrategy): StrategyFeedRequest {
  const ownSize = readText(deployment.barSize || barSize).trim() || DEFAULT_BAR_SIZE;
  return {
    symbol: normalizeSymbol(symbol),
    barSize: ownSize,
    lookbackDays: positiveOr(deployment.lookbackDays, defaultLookbackDays(ownSize)),
    extendedHours: deployment.extendedHours !== false,
  };
}

export function keyForRequest(request: StrategyFeedRequest): string {
  const { symbol, barSize, extendedHours, lookbackDays } = request;
  return [symbol, barSize, extendedHours ? 'ext' : 'rth', lookbackDays].join('|');
}

export const deploymentKey = (strategy: DeployedStrategy) => keyForRequest(feedRequestOf(strategy));
