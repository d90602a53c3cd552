import type { AiProviderSelection } from '../../shared/ai-providers';
import type {
  AnswerProgressEvent,
  CopilotToolCall,
  PortfolioCashDraft,
  PortfolioImportDraft,
  PortfolioIntent,
  PortfolioRemoveDraft,
} from '../../shared/copilot-messages';

/** A single prompt to an agent, which may use its own tools before it answers. */
export interface CopilotTurnOptions {
  prompt: string;
  /** Ignored for Gemini. */
  selection: AiProviderSelection;
  /** With a schema, the answer is a JSON object, else text. */
  responseSchema?: Record<string, unknown> | null;
  /** Receives the answer as it is written, and the agent's progress before that. */
  onProgress?: (event: AnswerProgressEvent) => void;
  signal?: AbortSignal;
  /** Additional folders that Gemini may read. */
  workspaceDirs?: readonly string[];
}

/** The JSON object returned for a prompt with a response schema. */
export type StructuredAnswer = Record<string, unknown> & { assistantMessage: string };

export interface CopilotTurnResult {
  assistantMessage: string;
  /** For a text answer, this and the fields up to `alertDraft` are empty or null. */
  toolCalls: CopilotToolCall[];
  portfolioIntent: PortfolioIntent | null;
  portfolioImportDraft: PortfolioImportDraft | null;
  portfolioRemoveDraft: PortfolioRemoveDraft | null;
  portfolioCashDraft: PortfolioCashDraft | null;
  /** As returned by the agent, not validated. */
  alertDraft: unknown;
  parsedResponse: StructuredAnswer | null;
  /** Empty for the tool's default. */
  model: string;
  /** Whether part of the answer was already streamed. */
  streamed: boolean;
}
