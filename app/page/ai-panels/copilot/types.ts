import type { AiProviderId } from '../../../shared/ai-providers';
import type { AccountName } from '../../../shared/broker-records';
import type { CopilotCard } from '../../../shared/copilot-messages';
import type { StoredChatMessage } from '../../foundation/copilot';
import type { Language, Translate } from '../../foundation/i18n';
import type { Store } from '../../foundation/store';
import type { AgentState } from './agent/agent-choice';
import type { ChatState } from './state/conversation';

/** A card whose proposal takes effect when the user confirms it. */
export type DraftCard = Extract<CopilotCard, { draft: object }>;

/** A message on screen, with all of its cards. */
export interface CopilotChatMessage extends StoredChatMessage {
  imagePreviewUrl?: string;
  /** Offers the ways to import a portfolio. */
  importOptions?: boolean;
  /** Offers to install this missing tool. */
  installAgent?: AiProviderId;
}

/** Provided by the host screen. */
export interface CopilotHost {
  symbol: string | null;
  /** Returns the workspace context for the agent. Called at each send. */
  buildContext: () => object | null;
  findQuote: (symbol: string) => {
    lastPrice: number | null;
    previousClose: number | null;
  } | null;
  /** Returns the quantity in the simulation account; null if there is none, or another account is active. */
  findHeldQuantity: (symbol: string) => number | null;
  /** Returns the active account; undefined while unknown. */
  getAccount: () => AccountName | undefined;
  /** Called after each change of the simulation account. */
  onPortfolioImported: () => void;
  onOpenStrategyLab: () => void;
}

/** State of one panel. Its operations are plain functions that take it as an argument. */
export interface Copilot {
  /** Outlasts the panel. */
  chat: Store<ChatState>;
  agent: Store<AgentState>;
  host: Store<CopilotHost & { t: Translate; language: Language }>;
}
