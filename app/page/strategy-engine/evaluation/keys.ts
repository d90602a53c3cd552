import { compareBarSizes, resolveCanonicalBarSize } from '../../../shared/bar-sizes';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { MarketBar } from '../../../shared/market-bars';
import type { StrategyContext, StrategySchedule } from '../../../shared/strategy-context';
import type { EvaluationCadence } from '../../../shared/strategy-evaluations';
import { readText } from '../../../shared/value-readers';
import { marketMomentOf } from '../market-moment';
import type { StrategyModule } from '../types';

const cadences: readonly EvaluationCadence[] = ['bar_close', 'bar_update', 'tick', 'scheduled'];

export function resolveCadence(
  module: StrategyModule | undefined,
  schedule: StrategySchedule,
): EvaluationCadence {
  if (schedule.mode === 'scheduled') return 'scheduled';
  const cadence = module?.metadata?.evaluationCadence;
  return cadences.find((known) => known === cadence) ?? 'bar_close';
}

/**
 * Returns the bar size of the document, else of the module, else the shortest that the module
 * reads.
 */
export function resolveEvaluationBarSize(
  strategy: ClientStrategyDocument,
  module?: StrategyModule,
): string {
  const { primaryBarSize, requiredBarSizes = [] } = module?.metadata ?? {};
  return (
    resolveCanonicalBarSize(readText(strategy.definition?.trigger?.evaluationTime)) ??
    resolveCanonicalBarSize(primaryBarSize) ??
    requiredBarSizes
      .map(resolveCanonicalBarSize)
      .filter((barSize) => barSize !== null)
      .sort(compareBarSizes)[0] ??
    '1 min'
  );
}

function latestBarForSize(context: StrategyContext, barSize: string): MarketBar | null {
  const series = context.barSeries[barSize] ?? (barSize === '1 min' ? context.bars : []);
  return series.at(-1) ?? null;
}

/**
 * Identifies the bar, price or trigger of an evaluation. A strategy is evaluated again only when
 * the key changes, however often its context is rebuilt.
 */
export function buildEvaluationKey(
  context: StrategyContext,
  schedule: StrategySchedule,
  barSize: string,
  cadence: EvaluationCadence,
): string {
  const { realtime, runtime, latestBar } = context;
  const updatedAt = realtime.updatedAt ?? runtime.generatedAt;

  if (cadence === 'tick') {
    const price = realtime.price ?? context.price ?? 'no-price';
    return ['tick', latestBar?.date ?? 'no-bar', updatedAt, price].join('|');
  }
  if (cadence === 'scheduled') {
    const { dateEt, currentTrigger, activePhase, reason } = schedule;
    // Moved to a later time, a trigger that has run today runs again.
    if (currentTrigger)
      return ['scheduled', dateEt, currentTrigger.key, currentTrigger.at].join('|');
    if (!activePhase) return ['scheduled', dateEt, reason].join('|');
  }

  const bar = latestBarForSize(context, barSize);
  const sense = cadence === 'scheduled' ? `scheduled:${schedule.activePhase}` : cadence;
  const key = [sense, barSize, bar?.date ?? 'no-bar'];
  if (cadence === 'bar_update') key.push(String(bar?.close ?? 'no-close'), updatedAt);
  return key.join('|');
}

/** Whether a strategy runs at each price, and not once for a bar or a trigger. */
export const followsPrices = (cadence: EvaluationCadence) =>
  cadence === 'tick' || cadence === 'bar_update';

/** Whether the first key is that of a bar, and the second that of a later one. */
export function isOfEarlierBar(key: string, laterKey: string): boolean {
  const start = key.lastIndexOf('|') + 1;
  const isOfBar = key.startsWith('bar_close|') || key.startsWith('scheduled:');
  return (
    isOfBar &&
    laterKey.startsWith(key.slice(0, start)) &&
    Date.parse(key.slice(start)) < Date.parse(laterKey.slice(start))
  );
}

/**
 * Whether a strategy's trigger, or the bar that it waits for, is of today. At night, on weekends and
 * before the open, the newest bar may be an earlier day's: its signal would come too late.
 */
export function isDueToday(
  context: StrategyContext,
  schedule: StrategySchedule,
  barSize: string,
  cadence: EvaluationCadence,
): boolean {
  if (schedule.isTriggerWindow) return true;
  const bar = followsPrices(cadence) ? context.latestBar : latestBarForSize(context, barSize);
  const day = bar && marketMomentOf(bar)?.date;
  return !day || day >= schedule.dateEt;
}

/** Whether the strategy's state and console are reset every day. */
export function isIntradayStrategy({ horizon, archetype }: ClientStrategyDocument): boolean {
  if (horizon) return horizon === 'intraday';
  return !archetype || archetype === 'trade';
}
