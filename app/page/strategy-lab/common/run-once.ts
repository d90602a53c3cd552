import { textOfReply } from '../../../shared/api';
import type { CodedText } from '../../../shared/coded-texts';
import type { RunOnceReply } from '../../../shared/python-strategies';
import { postStrategyRunOnce, requestErrorText } from '../../foundation/api';
import { translateCodedText, type Translate } from '../../foundation/i18n';

export interface RunOutcome extends Pick<RunOnceReply, 'skipped' | 'signals' | 'action'> {
  error?: string | CodedText | undefined;
}

export function runOnceResultText(
  { error, skipped, signals, action }: RunOutcome,
  t: Translate,
): string {
  if (error) return t('strategyLab.run.error', { error: translateCodedText(t, error) });
  if (skipped === 'other-account') return t('strategyLab.run.otherAccount');
  if (skipped) return t('strategyLab.run.skipped', { reason: skipped });
  const signal = signals?.[0];
  if (!signal) return t('strategyLab.run.noSignal', { action: action || 'hold' });
  return t('strategyLab.run.signal', {
    side: signal.side ?? signal.action,
    quantity: signal.quantity ?? 0,
    price: signal.price ?? 0,
  });
}

/** Evaluates a strategy now. Never rejects. */
export const runOnce = (strategyId: string): Promise<RunOutcome> =>
  postStrategyRunOnce(strategyId)
    .then((reply) => ({ ...reply, error: reply.error && textOfReply(reply) }))
    .catch((error: unknown) => ({ error: requestErrorText(error, 'failed') }));
