import type { Response } from 'express';
import { openEventStream } from '../platform/event-stream';
import { signalOfDisconnect } from '../platform/http-application';
import type { Logger } from '../platform/logger';
import type { AnswerProgressEvent } from '../shared/copilot-messages';
import { errorMessage } from '../shared/errors';
import { readCopilotConfig } from './config';
import { buildWatchlistCopilotStatusMessage } from './status-message';
import type { Agent } from './types';

const MIN_HEARTBEAT_MS = 3000;
const MIN_PROGRESS_HOLD_MS = 8000;

export interface AnswerStream {
  /** Aborts when the client disconnects. */
  signal: AbortSignal;
  send: (event: AnswerProgressEvent) => void;
  hasVisibleText: () => boolean;
}

interface AnswerOptions<Event> {
  agent: Agent;
  logger: Logger;
  /** Pauses the heartbeat after progress events, so that the user can read them. */
  pausesForProgress: boolean;
  /** Runs the request and returns the `done` event. */
  answer: (stream: AnswerStream) => Promise<Event>;
  toErrorEvent: (error: unknown) => Event;
}

/**
 * Streams one answer as server-sent events: heartbeats until the first visible text, then `done` or
 * `error`. Sends nothing more once the client has disconnected.
 */
export async function streamAnswer<Event>(
  reply: Response,
  { agent, logger, pausesForProgress, answer, toErrorEvent }: AnswerOptions<Event>,
): Promise<void> {
  const events = openEventStream(reply);
  const signal = signalOfDisconnect(reply);
  const { statusIntervalMs } = readCopilotConfig();
  const holdMs = pausesForProgress ? Math.max(MIN_PROGRESS_HOLD_MS, 2 * statusIntervalMs) : 0;
  const startedAt = Date.now();
  let lastProgressAt = 0;
  let hasVisibleText = false;
  let isRetrying = false;

  function send(event: AnswerProgressEvent): void {
    if (event.type === 'assistant_delta') hasVisibleText ||= event.content.trim() !== '';
    else if (event.source) {
      lastProgressAt = Date.now();
      isRetrying = event.source === 'provider_retry';
    }
    events.send(event);
  }

  function sendHeartbeat(): void {
    // Keep the cause of a failure on screen until the agent makes progress.
    if (hasVisibleText || isRetrying || Date.now() - lastProgressAt < holdMs) return;
    const elapsedSeconds = Math.max(1, Math.round((Date.now() - startedAt) / 1000));
    const content = buildWatchlistCopilotStatusMessage({ ...agent, elapsedSeconds });
    send({ type: 'status', content });
  }

  const heartbeat = setInterval(sendHeartbeat, Math.max(MIN_HEARTBEAT_MS, statusIntervalMs));
  try {
    events.send(await answer({ signal, send, hasVisibleText: () => hasVisibleText }));
  } catch (error) {
    if (signal.aborted) {
      logger.info('Stream stopped by client', JSON.stringify({ provider: agent.provider }));
    } else {
      logger.error('Stream failed:', errorMessage(error, 'unknown reason'));
      events.send(toErrorEvent(error));
    }
  } finally {
    clearInterval(heartbeat);
    events.end();
  }
}
