import { joinSentences } from '../../../shared/coded-texts';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isStopLoss } from '../../../shared/strategy-order-rules';
import { translateCodedText, type Translate } from '../../foundation/i18n';

/** Writes what went wrong in the user's language, or as it was logged by another program. */
export function describeError(t: Translate, { error, reasons }: StrategyExecutionRecord) {
  return reasons ? joinSentences(reasons.map((reason) => translateCodedText(t, reason))) : error;
}

/** Returns what becomes of an exit that wasn't sent; null for other orders. */
export function describeUnsentExit(t: Translate, record: StrategyExecutionRecord): string | null {
  const { outcome, isRetried, payload } = record;
  if (!outcome || outcome === 'unknown' || payload.intent !== 'exit') return null;
  if (isRetried) return t('strategyApprovals.exitRetried');
  return t(`strategyApprovals.${isStopLoss(record) ? 'stopNotSent' : 'exitNotSent'}`);
}

/** Whether the order was sent, and the broker holds it until the market opens. */
export const isHeldUntilOpen = ({ reasons = [] }: StrategyExecutionRecord) =>
  reasons.some(({ code }) => code === 'WAITS_FOR_OPEN');
