import type { AiProviderId, AiProviderSelection } from './ai-providers';
import type { Language } from './languages';
import type {
  PythonStrategyMeta,
  PythonStrategySaveRequest,
  StrategyDeploymentRequest,
} from './python-strategies';

export interface CopilotTurn {
  role: 'user' | 'assistant';
  content: string;
  createdAt?: string;
  /** Lab strategies that the message shows on cards. */
  strategyIds?: string[];
}

/** The body of POST `/api/watchlist-copilot/messages-stream`. */
export interface CopilotMessageRequest {
  message: string;
  /** The workspace as the user sees it. */
  context: Record<string, unknown>;
  history?: CopilotTurn[];
  language?: Language;
  provider?: AiProviderId;
  providerConfig?: AiProviderSelection;
  /** The id of a previously uploaded screenshot. */
  imageId?: string;
}

export interface CopilotToolCall {
  id: string;
  name: string;
  arguments: Record<string, unknown>;
}

export interface CopilotToolResult {
  toolCallId: string;
  name: string;
  status: string;
  /** The card that shows the result. */
  artifact?: CopilotCard | null;
  error?: string | null;
}

/** What a tool call proposes or has created. A proposal takes effect when the user confirms it. */
export type CopilotCard =
  | { type: 'alertDraft'; draft: CopilotAlertDraft }
  | { type: 'portfolioImportDraft'; draft: PortfolioImportDraft }
  | { type: 'portfolioRemoveDraft'; draft: PortfolioRemoveDraft }
  | { type: 'portfolioCashDraft'; draft: PortfolioCashDraft }
  | { type: 'strategyRunDraft'; draft: StrategyRunDraft }
  | { type: 'chartRequest'; request: CopilotChartRequest }
  | { type: 'strategyLabResult'; result: StrategyLabResult };

export type PortfolioIntent =
  'question' | 'import_positions' | 'remove_positions' | 'set_cash' | 'cancel' | 'unknown';

interface PortfolioDraft {
  warnings: string[];
  /** The proposal is complete, so the user can confirm it. */
  readyToConfirm: boolean;
}

export interface PortfolioImportDraft extends PortfolioDraft {
  positions: {
    symbol: string | null;
    quantity: number | null;
    averageCost: number | null;
    warnings: string[];
  }[];
  /** Null leaves the cash balance unchanged. */
  cashBalance: number | null;
}

export interface PortfolioRemoveDraft extends PortfolioDraft {
  symbols: string[];
}

export interface PortfolioCashDraft extends PortfolioDraft {
  cashBalance: number | null;
}

export interface CopilotAlertDraft {
  symbol: string;
  title: string;
  triggerSummary: string;
  /** The bar size on which it is evaluated. */
  timeframe: string;
  requiredConditions: string[];
  idealConditions: string[];
  /** The source of a strategy module. */
  code: string;
  warnings: string[];
  readyToConfirm: boolean;
  /** ISO 8601; null for the default of `alert-lifetime.ts`. */
  expiresAt: string | null;
}

export interface CopilotChartRequest {
  symbol: string;
  timeframe: '1D' | '5D' | '1M' | '6M' | 'YTD' | '1Y' | '5Y';
  label: string;
}

/** A proposal to start or to stop a saved strategy, or to change one that has run. */
export interface StrategyRunDraft {
  action: 'start' | 'stop' | 'change';
  /** As it will be. */
  strategy: PythonStrategyMeta;
  /** What to save. Only for a change. */
  revision?: PythonStrategySaveRequest;
  /** How to start it. Omitted fields get the lab's defaults. */
  deployment: StrategyDeploymentRequest;
  /** Names of the other strategies that run on the same symbol. */
  runningBeside: string[];
}

export interface StrategyLabResult {
  change: 'created' | 'updated';
  detectedAt: string;
  strategy: PythonStrategyMeta;
}

export interface CopilotAnswer {
  success: true;
  assistantMessage: string;
  toolCalls: CopilotToolCall[];
  toolResults: CopilotToolResult[];
  portfolioIntent: PortfolioIntent | null;
  portfolioImportDraft: PortfolioImportDraft | null;
  portfolioRemoveDraft: PortfolioRemoveDraft | null;
  portfolioCashDraft: PortfolioCashDraft | null;
  alertDraft: CopilotAlertDraft | null;
  chartRequest: CopilotChartRequest | null;
  strategyLabResult: StrategyLabResult | null;
  generatedAt: string;
  model: string;
  provider: AiProviderId;
}

export type AnswerProgressEvent =
  | { type: 'status'; content: string; source?: 'provider_progress' | 'provider_retry' }
  /** `replaces`: what was shown so far is void, since its request was broken off and repeated. */
  | { type: 'assistant_delta'; content: string; replaces?: true };

export type CopilotStreamEvent =
  | AnswerProgressEvent
  | ({ type: 'done' } & CopilotAnswer)
  | {
      type: 'error';
      message: string;
      /** `agent_not_installed` names the missing tool in `agent`. */
      code?: string;
      agent?: AiProviderId;
      provider?: AiProviderId;
    };
