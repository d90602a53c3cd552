import type { AiProviderId } from '../../../shared/ai-providers';
import type { CopilotAlertDraft, CopilotAnswer } from '../../../shared/copilot-messages';
import type { StoredChatMessage } from '../../foundation/copilot';
import type { Language, Translate } from '../../foundation/i18n';
import type { Store } from '../../foundation/store';
import type { AgentState } from './agent/agent-choice';

export type PortfolioDrafts = Pick<
  CopilotAnswer,
  'portfolioImportDraft' | 'portfolioRemoveDraft' | 'portfolioCashDraft'
>;

/** What an answer proposes or has changed. Each is drawn as a card under its text. */
export type AnswerCards = PortfolioDrafts &
  Pick<CopilotAnswer, 'alertDraft' | 'chartRequest' | 'strategyLabResult'>;

/** A message on screen. The history keeps only its text. */
export interface CopilotChatMessage extends StoredChatMessage, Partial<AnswerCards> {
  imagePreviewUrl?: string;
  /** Offers the ways to import a portfolio. */
  importOptions?: boolean;
  /** Offers to install this missing tool. */
  installAgent?: AiProviderId;
}

/** The workspace as it is sent to the agent. The panel itself reads only the prices. */
export interface WorkspaceContext {
  watchlist: { symbol: string; lastPrice: number | null; previousClose: number | null }[];
}

/** What the screen around the panel provides. */
export interface CopilotHost {
  symbol: string | null;
  /** Called at each send. */
  buildContext: () => WorkspaceContext | null;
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
  errorText: string | null;
  /** Set while a reply is in flight. Once it is aborted, nothing of that reply reaches the chat. */
  activeAbort: AbortController | null;
  strategyIntroVisible: boolean;
  fullScreen: boolean;
  /** The panel takes screenshots. */
  importMode: boolean;
  convertingImage: boolean;
  /** Only a pending draft's card has buttons. Drafts are compared by identity. */
  pendingPortfolioDrafts: PortfolioDrafts | null;
  pendingAlertDraft: CopilotAlertDraft | null;
  /** The portfolio drafts whose confirmation is on its way. */
  confirmingDrafts: readonly object[];
  hiddenAlertKeys: ReadonlySet<string>;
}

/** One panel's state. Plain functions that take it are its operations. */
export interface Copilot {
  chat: Store<ChatState>;
  agent: Store<AgentState>;
  host: Store<CopilotHost & { t: Translate; language: Language }>;
  /** Object URLs of screenshot previews, revoked when the panel unmounts. */
  previewUrls: string[];
}
