import type { AiProviderId } from '../../../shared/ai-providers';
import type { CodedText } from '../../../shared/coded-texts';
import type { CopilotCard } from '../../../shared/copilot-messages';
import type { StoredChatMessage } from '../../foundation/copilot';
import type { Language, Translate } from '../../foundation/i18n';
import type { Store } from '../../foundation/store';
import type { AgentState } from './agent/agent-choice';

/** A card whose proposal takes effect when the user confirms it. */
export type DraftCard = Extract<CopilotCard, { draft: object }>;

/** A message on screen. The history keeps only its text. */
export interface CopilotChatMessage extends StoredChatMessage {
  /** What a reply proposes or has created, shown below its text. */
  cards?: CopilotCard[];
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
  activeBroker: string | null;
  /** Called after each change of the simulation account. */
  onPortfolioImported: () => void;
  onOpenStrategyLab: () => void;
}

export interface ChatState {
  conversationId: string;
  chatMessages: CopilotChatMessage[];
  composerText: string;
  /** The answer streamed so far. */
  liveText: string;
  statusText: string | null;
  errorText: string | CodedText | null;
  /** Set while a reply is pending. After an abort, the rest of that reply is ignored. */
  activeAbort: AbortController | null;
  strategyIntroVisible: boolean;
  fullScreen: boolean;
  /** True while the panel accepts screenshots. */
  importMode: boolean;
  convertingImage: boolean;
  /** Only a pending draft's card has buttons. Drafts are compared by identity. */
  pendingDrafts: readonly DraftCard[];
  /** Drafts whose confirmation request is pending. */
  confirmingDrafts: readonly object[];
  hiddenAlertKeys: ReadonlySet<string>;
}

/** State of one panel. Its operations are plain functions that take it as an argument. */
export interface Copilot {
  chat: Store<ChatState>;
  agent: Store<AgentState>;
  host: Store<CopilotHost & { t: Translate; language: Language }>;
  /** Object URLs of screenshot previews, revoked when the panel unmounts. */
  previewUrls: string[];
}
