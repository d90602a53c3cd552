import type {
  CopilotAnswer,
  CopilotMessageRequest,
  CopilotStreamEvent,
} from '../../../../shared/copilot-messages';
import { agentDisplayNames } from '../../../foundation/agents';
import { detectTextDirection } from '../../../foundation/i18n';
import {
  CopilotStreamError,
  explainStreamFailure,
  streamWatchlistCopilotMessage,
  uploadPortfolioImportImage,
} from '../../../foundation/streams';
import { sentProviderConfig } from '../agent/agent-choice';
import type { Copilot } from '../types';
import { applyAnswer } from './apply-answer';
import { appendMessage, findLastUserText, keepLiveText } from './conversation';

const MAX_HISTORY_MESSAGES = 10;
/** Throttles rendering: streamed pieces can arrive faster than Markdown should be parsed. */
const LIVE_TEXT_INTERVAL_MS = 50;

/**
 * Sends the text, or else the composer's, and applies the reply. Never throws: a failure becomes
 * the panel's error line.
 */
export async function sendCopilotMessage(
  copilot: Copilot,
  text?: string,
  image?: File,
): Promise<void> {
  const { chat } = copilot;
  const { t } = copilot.host.get();
  const { composerText, activeAbort, convertingImage } = chat.get();
  // Hebrew suggestions have marks that keep names together on the screen.
  const message = (text ?? composerText).replaceAll(/[\u2066-\u2069]/g, '').trim();
  if ((!message && !image) || activeAbort || convertingImage) return;

  chat.set({ strategyIntroVisible: false });
  const request = buildRequest(copilot, message);
  if (!request) return chat.set({ errorText: t('copilot.noContext') });

  const imagePreviewUrl = image && URL.createObjectURL(image);
  appendMessage(copilot, 'user', message || t('copilot.import.imageMessage'), { imagePreviewUrl });
  const abort = new AbortController();
  const { signal } = abort;
  signal.addEventListener('abort', () => {
    chat.set({ activeAbort: null });
    keepLiveText(copilot);
  });
  chat.set({
    composerText: '',
    errorText: null,
    liveText: '',
    statusText: image ? t('copilot.import.imageUploading') : t('copilot.readingContext'),
    activeAbort: abort,
  });

  try {
    if (image) {
      request.imageId = await uploadPortfolioImportImage(image);
      signal.throwIfAborted();
      chat.set({ statusText: t('copilot.import.imageParsing') });
    }
    const answer = await streamAnswer(copilot, request, signal);
    signal.throwIfAborted();
    applyAnswer(copilot, answer, { answersScreenshot: Boolean(image) });
  } catch (error) {
    if (!signal.aborted) reportFailure(copilot, error);
  } finally {
    if (!signal.aborted) chat.set({ activeAbort: null, statusText: null });
  }
}

/** A screenshot can't be resent. */
export async function retryLastUserMessage(copilot: Copilot): Promise<void> {
  const text = findLastUserText(copilot);
  if (text) await sendCopilotMessage(copilot, text);
}

function buildRequest(copilot: Copilot, message: string): CopilotMessageRequest | null {
  const { buildContext, language } = copilot.host.get();
  const context = buildContext();
  if (!context) return null;
  const agent = copilot.agent.get();
  const writtenLanguage = detectTextDirection(message) === 'rtl' ? 'he' : 'en';
  return {
    message,
    context: { ...context },
    history: copilot.chat
      .get()
      .chatMessages.slice(-MAX_HISTORY_MESSAGES)
      .map(({ role, content, createdAt, strategyIds }) => ({
        role,
        content,
        createdAt,
        strategyIds,
      })),
    language: message ? writtenLanguage : language,
    provider: agent.selectedProvider,
    providerConfig: sentProviderConfig(agent),
  };
}

/** Shows the reply while it streams. Returns null if the stream has no final record. */
async function streamAnswer(
  { chat }: Copilot,
  request: CopilotMessageRequest,
  signal: AbortSignal,
): Promise<CopilotAnswer | null> {
  let { liveText, statusText } = chat.get();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function showProgress() {
    timer = undefined;
    if (!signal.aborted) chat.set({ liveText, statusText });
  }
  function onEvent(event: CopilotStreamEvent) {
    if (event.type === 'status' && event.content) {
      // Once there is text, show only errors and retries.
      const isShown = !liveText || event.source === 'provider_retry';
      statusText = isShown ? event.content : null;
    }
    if (event.type === 'assistant_delta') {
      liveText = (event.replaces ? '' : liveText) + (event.content ?? '');
      if (liveText) statusText = null;
    }
    timer ??= setTimeout(showProgress, LIVE_TEXT_INTERVAL_MS);
  }

  let answer: CopilotAnswer | null = null;
  try {
    answer = await streamWatchlistCopilotMessage(request, onEvent, signal);
    return answer;
  } finally {
    clearTimeout(timer);
    // The final record replaces the streamed text at once, so pending pieces needn't be rendered.
    if (!answer) showProgress();
  }
}

function reportFailure(copilot: Copilot, error: unknown): void {
  keepLiveText(copilot);
  const { t } = copilot.host.get();
  if (!(error instanceof CopilotStreamError) || error.code !== 'agent_not_installed') {
    return copilot.chat.set({
      errorText: explainStreamFailure(error, t, t('copilot.requestFailed')),
    });
  }
  const installAgent = error.agent ?? copilot.agent.get().selectedProvider;
  const text = t('copilot.install.body', { agent: agentDisplayNames[installAgent] });
  appendMessage(copilot, 'assistant', text, { installAgent });
}
