import type { AiProviderId } from './ai-providers';
import type { Language } from './languages';

export interface TradeAssistantTurn {
  role: 'user' | 'assistant';
  messageMarkdown: string;
}

/** The body of POST `/api/ai/trade-assistant` and `/api/ai/symbol-overview`. */
export interface TradeAssistantRequest {
  symbol: string;
  /** Prices, levels, indicators and session data. */
  context: Record<string, unknown>;
  language?: Language;
  provider?: Exclude<AiProviderId, 'claude'>;
  mode?: 'initial' | 'follow_up';
  customText?: string;
  /** Required for `follow_up`. */
  followUpText?: string;
  history?: TradeAssistantTurn[];
}

export interface TradeAssistantReply {
  success: true;
  symbol: string;
  messageMarkdown: string;
  /** The same text. */
  overview: string;
  model: string;
  generatedAt: string;
  language: Language;
  provider: string;
  mode: 'initial' | 'follow_up';
}
