import type { AiProviderSelection } from '../../shared/ai-providers';
import type {
  AnswerProgressEvent,
  CopilotToolCall,
  PortfolioCashDraft,
  PortfolioImportDraft,
  PortfolioIntent,
  PortfolioRemoveDraft,
} from '../../shared/copilot-messages';

/** One question to an agent that may use its own tools before it answers. */
export interface CopilotTurnOptions {
  prompt: string;
  /** Gemini takes none. */
  selection: AiProviderSelection;
  /** With a schema the answer is a JSON object, without one it is text. */
  responseSchema?: Record<string, unknown> | null;
  /** Told of the answer while it is written, and of what the agent does before. */
  onProgress?: (event: AnswerProgressEvent) => void;
  signal?: AbortSignal;
  /** Folders that Gemini may read beside its own. */
  workspaceDirs?: readonly string[];
}

/** The object with which an agent answers a question that has a schema. */
export type StructuredAnswer = Record<string, unknown> & { assistantMessage: string };

export interface CopilotTurnResult {
  assistantMessage: string;
  /** Empty and null for an answer that is text, like all that follows up to `alertDraft`. */
  toolCalls: CopilotToolCall[];
  portfolioIntent: PortfolioIntent | null;
  portfolioImportDraft: PortfolioImportDraft | null;
  portfolioRemoveDraft: PortfolioRemoveDraft | null;
  portfolioCashDraft: PortfolioCashDraft | null;
  /** As the agent wrote it. */
  alertDraft: unknown;
  parsedResponse: StructuredAnswer | null;
  /** Empty for the tool's own choice. */
  model: string;
  /** Whether the user has seen some of the answer already. */
  streamed: boolean;
}
