/**
 * Turns proposed alerts into armed ones. The agent's code first runs when the user arms the alert.
 */
import { readTextList } from '../../../../shared/agent-texts';
import { validateWatchlistCopilotAlertCode } from '../../../../shared/alert-code';
import { sanitizeAlertConditions } from '../../../../shared/alert-conditions';
import { findAlertEnd } from '../../../../shared/alert-lifetime';
import type { CopilotAlertDraft } from '../../../../shared/copilot-messages';
import { errorMessage } from '../../../../shared/errors';
import { normalizeSymbol } from '../../../../shared/symbols';
import {
  armCopilotAlert,
  formatAlertEnd,
  readStoredCopilotAlerts,
  storeCopilotAlert,
} from '../../../foundation/copilot';
import type { Translate } from '../../../foundation/i18n';
import { compileClientStrategyCode } from '../../../strategy-engine';
import type { Copilot } from '../types';
import { appendMessage, findLastUserText } from './conversation';
import { dropDraft } from './drafts';

const MAX_LIST_ENTRIES = 12;

/** Returns the problems that prevent arming the draft, without running its code. */
export function validateAlertDraft(draft: CopilotAlertDraft, t: Translate): string[] {
  return [
    !draft.symbol.trim() && t('copilot.alert.problem.symbol'),
    !draft.title.trim() && t('copilot.alert.problem.title'),
    !draft.triggerSummary.trim() && t('copilot.alert.problem.trigger'),
    draft.code.trim()
      ? validateWatchlistCopilotAlertCode(draft.code)
      : t('copilot.alert.problem.code'),
    findAlertEnd(draft) <= Date.now() && t('copilot.alert.problem.expired'),
    !draft.readyToConfirm && t('copilot.alert.problem.review'),
  ].filter((problem) => typeof problem === 'string');
}

function normalizeAlertDraft(draft: CopilotAlertDraft): CopilotAlertDraft {
  const symbol = normalizeSymbol(draft.symbol);
  return {
    symbol,
    title: draft.title.trim(),
    triggerSummary: draft.triggerSummary.trim(),
    timeframe: draft.timeframe.trim() || '1 min',
    requiredConditions: sanitizeAlertConditions(draft.requiredConditions, MAX_LIST_ENTRIES),
    idealConditions: sanitizeAlertConditions(draft.idealConditions, MAX_LIST_ENTRIES),
    code: draft.code.trim(),
    warnings: readTextList(draft.warnings, MAX_LIST_ENTRIES),
    readyToConfirm: draft.readyToConfirm && symbol !== '',
    expiresAt: draft.expiresAt?.trim() || null,
  };
}

/** Throws if the draft can't be armed. */
function checkDraft(copilot: Copilot, proposed: CopilotAlertDraft): CopilotAlertDraft {
  // The draft may have expired since its card was rendered.
  const [problem] = validateAlertDraft(proposed, copilot.host.get().t);
  if (problem) throw new Error(problem);
  const draft = normalizeAlertDraft(proposed);
  if (!draft.readyToConfirm) throw new Error('Alert draft is not ready to confirm.');
  compileClientStrategyCode(draft.code);
  return draft;
}

export function armAlertDraft(copilot: Copilot, draft: CopilotAlertDraft): void {
  const { chat } = copilot;
  try {
    const alert = armCopilotAlert(checkDraft(copilot, draft), findLastUserText(copilot));
    dropDraft(copilot, draft);
    chat.set({ errorText: null });
    const { t, language } = copilot.host.get();
    const { symbol, triggerSummary: trigger } = alert;
    const end = formatAlertEnd(alert, language);
    appendMessage(copilot, 'assistant', t('copilot.alert.armed', { symbol, trigger, end }));
  } catch (error) {
    chat.set({ errorText: describeFailure(error, 'Failed to arm alert.') });
  }
}

/** Does nothing if the alert is no longer active. */
export function cancelCopilotAlert(copilot: Copilot, id: string): void {
  const alert = readStoredCopilotAlerts().find((stored) => stored.id === id);
  if (alert?.status !== 'active') return;
  try {
    storeCopilotAlert({ ...alert, status: 'cancelled', updatedAt: new Date().toISOString() });
    const { t } = copilot.host.get();
    appendMessage(copilot, 'assistant', t('copilot.alert.cancelled', { title: alert.title }));
  } catch (error) {
    copilot.chat.set({ errorText: describeFailure(error, 'Failed to cancel alert.') });
  }
}

/** The browser's quota error doesn't say what failed. */
function describeFailure(error: unknown, fallback: string): string {
  if (error instanceof DOMException) return `${fallback} ${error.message}`;
  return errorMessage(error, fallback);
}
