import type { CopilotAnswer, CopilotCard } from '../../../../shared/copilot-messages';
import { reloadStrategies } from '../../../strategy-lab';
import type { Copilot, CopilotChatMessage, DraftCard } from '../types';
import { appendMessage } from './conversation';
import { isDraftCard, isPortfolioCard } from './drafts';

/** Returns a card for each tool call, and for whatever the reply reports only in its own fields. */
function readCards(answer: CopilotAnswer): CopilotCard[] {
  const cards = answer.toolResults.flatMap(({ artifact }) => artifact ?? []);
  const { chartRequest, strategyLabResult, alertDraft } = answer;
  const { portfolioImportDraft, portfolioRemoveDraft, portfolioCashDraft } = answer;
  const fields: (CopilotCard | null)[] = [
    strategyLabResult && { type: 'strategyLabResult', result: strategyLabResult },
    chartRequest && { type: 'chartRequest', request: chartRequest },
    portfolioImportDraft && { type: 'portfolioImportDraft', draft: portfolioImportDraft },
    portfolioRemoveDraft && { type: 'portfolioRemoveDraft', draft: portfolioRemoveDraft },
    portfolioCashDraft && { type: 'portfolioCashDraft', draft: portfolioCashDraft },
    alertDraft && { type: 'alertDraft', draft: alertDraft },
  ];
  const isNew = (card: CopilotCard | null): card is CopilotCard =>
    Boolean(card) && !cards.some(({ type }) => type === card?.type);
  return [...cards, ...fields.filter(isNew)];
}

/**
 * Names the alert or strategy of each failed call, since the others have succeeded. The results are
 * in the order of the calls, whose ids may repeat.
 */
function describeFailures({ toolCalls, toolResults }: CopilotAnswer): string | null {
  const failures = toolResults.flatMap(({ status, error }, index) => {
    if (status !== 'failed' || !error) return [];
    const { title, strategyName } = toolCalls[index]?.arguments ?? {};
    const name = [title, strategyName].find((text) => typeof text === 'string' && text);
    return name ? `${name as string}: ${error}` : error;
  });
  return failures.join('\n') || null;
}

/**
 * A card replaces earlier ones with the same subject. Each strategy is its own: a revision may wait
 * for its start until the user has stopped the old version.
 */
const subjectOf = (card: DraftCard): string =>
  card.type === 'strategyRunDraft' ? card.draft.strategy.id : card.type;

/** A reply that says something about the portfolio also replaces its earlier drafts. */
function replaceDrafts(
  { chat }: Copilot,
  cards: CopilotCard[],
  { concernsPortfolio }: { concernsPortfolio: boolean },
): void {
  const drafts = cards.filter(isDraftCard);
  const isReplaced = (old: DraftCard) =>
    isPortfolioCard(old)
      ? concernsPortfolio
      : drafts.some((draft) => subjectOf(draft) === subjectOf(old));
  chat.set(({ pendingDrafts }) => ({
    pendingDrafts: [...pendingDrafts.filter((old) => !isReplaced(old)), ...drafts],
  }));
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
  if (!content) throw new Error(copilot.host.get().t('copilot.noAnswer'));

  const cards = answer ? readCards(answer) : [];
  const intent = answer?.portfolioIntent ?? 'unknown';
  const hasDraft = cards.some(isPortfolioCard);
  const concernsPortfolio =
    hasDraft || answersScreenshot || !['question', 'unknown'].includes(intent);
  replaceDrafts(copilot, cards, { concernsPortfolio });
  if (concernsPortfolio) {
    chat.set(({ importMode }) => ({
      importMode: intent !== 'cancel' && (hasDraft || (importMode && !answersScreenshot)),
    }));
  }

  const strategyIds = cards.flatMap((card) => {
    if (card.type === 'strategyLabResult') return card.result.strategy.id;
    return card.type === 'strategyRunDraft' ? card.draft.strategy.id : [];
  });
  if (cards.some(({ type }) => type === 'strategyLabResult')) void reloadStrategies();

  const failures = answer && describeFailures(answer);
  if (failures) chat.set({ errorText: failures });

  const extras: Partial<CopilotChatMessage> = { cards };
  if (answer) extras.createdAt = answer.generatedAt;
  if (strategyIds.length > 0) extras.strategyIds = [...new Set(strategyIds)];
  appendMessage(copilot, 'assistant', content, extras);
  chat.set({ liveText: '' });
}
