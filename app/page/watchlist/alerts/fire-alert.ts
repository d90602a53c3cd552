import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import {
  coerceAlertText,
  loadCopilotAlerts,
  storeCopilotAlert,
  type CopilotAlert,
} from '../../foundation/copilot';
import { isFigure, type Figure } from '../../foundation/format';

export type FiredFields = Pick<CopilotAlert, 'firedPrice' | 'firedSummary' | 'firedDetails'>;

/** Returns the price, summary and details of a match; null if the alert hasn't matched. */
export function describeFiring(
  { report, context, evaluationKey }: ClientStrategyEvaluation,
  { triggerSummary }: CopilotAlert,
): FiredFields | null {
  if (!report?.ok || !report.result.matched) return null;
  const { actions, entry, signal, title, summary, debug = null } = report.result;
  const notifyingAction = actions.find(({ type }) => type === 'alert' || type === 'signal');
  const { price } = (debug ?? {}) as { price?: Figure };
  const firedPrice = [entry, price, context.currentPrice].find(isFigure) ?? null;
  return {
    firedPrice,
    firedSummary: coerceAlertText(notifyingAction?.summary || summary) || triggerSummary,
    firedDetails: { evaluationKey, signal, title, summary, debug },
  };
}

/**
 * Marks the stored alert as fired. Null if it is no longer active, for example fired by another
 * window.
 */
export function markAlertFired(id: string, fields: FiredFields): CopilotAlert | null {
  const alert = loadCopilotAlerts().find((stored) => stored.id === id);
  if (alert?.status !== 'active') return null;
  const now = new Date().toISOString();
  const fired: CopilotAlert = {
    ...alert,
    ...fields,
    status: 'fired',
    firedAt: now,
    updatedAt: now,
    acknowledgedAt: null,
  };
  try {
    storeCopilotAlert(fired);
  } catch {
    // The alert's debug data may exceed the storage quota or not be serializable.
    const firedDetails = fired.firedDetails && { ...fired.firedDetails, debug: null };
    try {
      storeCopilotAlert({ ...fired, firedDetails });
    } catch {
      // The storage has warned the user. In this window, the alert has fired.
    }
  }
  return fired;
}
