import type { RunOnceReply, StrategyPerformanceView } from '../../../shared/python-strategies';
import {
  fetchStrategyPerformance,
  postStrategyRunOnce,
  requestErrorMessage,
} from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';

export type RunOutcome = Pick<RunOnceReply, 'error' | 'skipped' | 'signals' | 'action'>;

export function runOnceResultText(
  { error, skipped, signals, action }: RunOutcome,
  t: Translate,
): string {
  if (error) return t('strategyLab.run.error', { error });
  if (skipped) return t('strategyLab.run.skipped', { reason: skipped });
  const signal = signals?.[0];
  if (!signal) return t('strategyLab.run.noSignal', { action: action || 'hold' });
  return t('strategyLab.run.signal', {
    side: signal.side ?? signal.action,
    quantity: signal.quantity ?? 0,
    price: signal.price ?? 0,
  });
}

/** Evaluates a strategy now, then loads its performance, which may be missing. Never rejects. */
export async function runOnce(
  strategyId: string,
): Promise<{ outcome: RunOutcome; performance?: StrategyPerformanceView }> {
  try {
    const outcome = await postStrategyRunOnce(strategyId);
    const performance = await fetchStrategyPerformance(strategyId).catch(() => undefined);
    return { outcome, performance };
  } catch (error) {
    return { outcome: { error: requestErrorMessage(error, 'failed') } };
  }
}
