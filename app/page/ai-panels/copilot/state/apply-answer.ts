import type { CopilotAnswer, CopilotToolResult } from '../../../../shared/copilot-messages';
import { isRecord } from '../../../../shared/value-readers';
import { announceStrategiesChanged } from '../../../strategy-lab';
import type { AnswerCards, Copilot } from '../types';
import { appendMessage, hasPortfolioDraft } from './conversation';

function findToolArtifact(toolResults: CopilotToolResult[], type: string) {
  return toolResults
    .map(({ artifact }) => artifact)
    .filter(isRecord)
    .find((artifact) => artifact['type'] === type);
}

/** Each card's data comes from its own field of the reply, or else from the tool's result. */
function readCards(answer: CopilotAnswer | null): AnswerCards {
  function read<Name extends keyof AnswerCards>(name: Name, field = 'draft') {
    const fromTool = findToolArtifact(answer?.toolResults ?? [], name)?.[field];
    return (answer?.[name] ?? fromTool ?? null) as AnswerCards[Name];
  }
  return {
    portfolioImportDraft: read('portfolioImportDraft'),
    portfolioRemoveDraft: read('portfolioRemoveDraft'),
    portfolioCashDraft: read('portfolioCashDraft'),
    alertDraft: read('alertDraft'),
    chartRequest: read('chartRequest', 'request'),
    strategyLabResult: answer?.strategyLabResult ?? null,
  };
}

/**
 * Replaces the streamed text with the final message, and its drafts become the pending ones.
 * Without a final record the streamed text is the message. Throws if there is no text at all.
 */
export function applyAnswer(
  copilot: Copilot,
  answer: CopilotAnswer | null,
  { answersScreenshot }: { answersScreenshot: boolean },
): void {
  const { chat } = copilot;
  const content = (answer?.assistantMessage ?? chat.get().liveText).trim();
  if (!content) throw new Error('The copilot stream ended without an assistant response.');

  const cards = readCards(answer);
  const intent = answer?.portfolioIntent ?? 'unknown';
  const hasDraft = hasPortfolioDraft(cards);
  if (hasDraft || answersScreenshot || !['question', 'unknown'].includes(intent)) {
    chat.set(({ importMode }) => ({
      pendingPortfolioDrafts: cards,
      importMode: intent !== 'cancel' && (hasDraft || (importMode && !answersScreenshot)),
    }));
  }
  if (cards.alertDraft) chat.set({ pendingAlertDraft: cards.alertDraft });
  if (cards.strategyLabResult) announceStrategiesChanged();

  const failedTool = answer?.toolResults.find(({ status, error }) => status === 'failed' && error);
  if (failedTool) chat.set({ errorText: failedTool.error });

  appendMessage(copilot, 'assistant', content, {
    ...cards,
    ...(answer && { createdAt: answer.generatedAt }),
  });
  chat.set({ liveText: '' });
}
