/*
 * Builds the result of a turn in one shape for both kinds of answer. A text answer fills only the
 * message and leaves the structured fields empty, while a structured one has its drafts, tool
 * calls and intent normalized from the agent's object.
 */
import {
  normalizeWatchlistPortfolioCashDraft,
  normalizeWatchlistPortfolioImportDraft,
  normalizeWatchlistPortfolioIntent,
  normalizeWatchlistPortfolioRemoveDraft,
} from './portfolio-drafts';
import { normalizeWatchlistCopilotToolCalls } from './tool-calls';
import type { CopilotTurnResult, StructuredAnswer } from './types';

type TurnFacts = Pick<CopilotTurnResult, 'model' | 'streamed'>;

/**
 * The text is kept as it is, including any tool call block.
 */
export function createTextResult(answer: string, facts: TurnFacts): CopilotTurnResult {
  return {
    assistantMessage: answer,
    toolCalls: [],
    portfolioIntent: null,
    portfolioImportDraft: null,
    portfolioRemoveDraft: null,
    portfolioCashDraft: null,
    alertDraft: null,
    parsedResponse: null,
    ...facts,
  };
}

export function createStructuredResult(
  answer: StructuredAnswer,
  facts: TurnFacts,
): CopilotTurnResult {
  // Normalized before the intent, which may be derived from them.
  const drafts = {
    portfolioImportDraft: normalizeWatchlistPortfolioImportDraft(answer['portfolioImportDraft']),
    portfolioRemoveDraft: normalizeWatchlistPortfolioRemoveDraft(answer['portfolioRemoveDraft']),
    portfolioCashDraft: normalizeWatchlistPortfolioCashDraft(answer['portfolioCashDraft']),
  };
  // `alertDraft` and `parsedResponse` are passed on as the agent sent them, so their readers must
  // check the fields.
  return {
    assistantMessage: answer.assistantMessage,
    toolCalls: normalizeWatchlistCopilotToolCalls(answer['toolCalls']),
    portfolioIntent: normalizeWatchlistPortfolioIntent(answer['portfolioIntent'], drafts),
    ...drafts,
    alertDraft: answer['alertDraft'] ?? null,
    parsedResponse: answer,
    ...facts,
  };
}
