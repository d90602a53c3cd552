/*
 * Talks to the watchlist copilot: streams the answer to a message, and uploads a screenshot that a
 * later message can refer to. The streaming half only describes its events, and `followAnswer`
 * does the request and the reading. Uploading is a plain request with a single JSON reply.
 */
import type {
  CopilotAnswer,
  CopilotMessageRequest,
  CopilotStreamEvent,
} from '../../../shared/copilot-messages';
import { apiOrigin } from '../api/api-origin';
import { extractServerErrorText } from '../api/error-texts';
import { followAnswer, type AnswerStream } from './answer-stream';

type FailureEvent = Extract<CopilotStreamEvent, { type: 'error' }>;

/**
 * Thrown when an error event arrives in the stream, which ends the reading. Callers can tell the
 * cases apart by `code` instead of the text.
 */
export class CopilotStreamError extends Error {
  override name = 'CopilotStreamError';
  /** `agent_not_installed` when the tool named in `agent` is missing. */
  readonly code: FailureEvent['code'];
  readonly agent: FailureEvent['agent'];

  constructor({ message, code, agent }: FailureEvent) {
    super(extractServerErrorText(message, 'Copilot stream failed'));
    this.code = code;
    this.agent = agent;
  }
}

const copilotStream: AnswerStream<CopilotStreamEvent, CopilotAnswer> = {
  path: '/api/watchlist-copilot/messages-stream',
  title: 'Watchlist copilot',
  createError: (event) => new CopilotStreamError(event),
  // Without an `assistantMessage` this gives null, and `followAnswer` then passes the event to
  // `onEvent` as if it were progress. Otherwise the optional fields are filled in, so that readers
  // find an empty list or null instead of undefined. `generatedAt` uses `||`, so an empty string
  // is replaced by the current time too.
  readResult: ({ type: _type, ...answer }) =>
    answer.assistantMessage
      ? {
          ...answer,
          success: true,
          toolCalls: answer.toolCalls ?? [],
          toolResults: answer.toolResults ?? [],
          portfolioIntent: answer.portfolioIntent ?? null,
          portfolioImportDraft: answer.portfolioImportDraft ?? null,
          portfolioRemoveDraft: answer.portfolioRemoveDraft ?? null,
          portfolioCashDraft: answer.portfolioCashDraft ?? null,
          alertDraft: answer.alertDraft ?? null,
          chartRequest: answer.chartRequest ?? null,
          strategyLabResult: answer.strategyLabResult ?? null,
          generatedAt: answer.generatedAt || new Date().toISOString(),
        }
      : null,
};

/** Returns null without a final message; the `assistant_delta` text is the answer then. */
export function streamWatchlistCopilotMessage(
  request: CopilotMessageRequest,
  onEvent: (event: CopilotStreamEvent) => void,
  signal?: AbortSignal,
): Promise<CopilotAnswer | null> {
  return followAnswer(copilotStream, { request, onEvent, signal });
}

/** Uploads a portfolio screenshot before the message that refers to it. Returns its id. */
export async function uploadPortfolioImportImage(file: Blob): Promise<string> {
  const response = await fetch(`${apiOrigin}/api/watchlist-copilot/portfolio-import-image`, {
    method: 'POST',
    headers: { 'Content-Type': file.type || 'image/png' },
    body: file,
  });
  // A body that isn't JSON becomes null, so the check below reports the failed upload instead of a
  // parse error.
  const reply = (await response.json().catch(() => null)) as {
    success?: boolean;
    imageId?: string;
    error?: string;
  } | null;
  // A good status isn't enough: the reply must also report success and hold an id, since the id is
  // what the caller gets.
  if (!response.ok || !reply?.success || !reply.imageId) {
    throw new Error(reply?.error || 'Failed to upload the screenshot.');
  }
  return reply.imageId;
}
