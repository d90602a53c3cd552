import { removeTerminalColors } from '../../shared/agent-texts';
import { isNoise } from './agent-output';
import { createMarkerSplitter } from './marker-splitter';
import { DRAFT_BEGIN, DRAFT_END } from './stream-markers';
import type { CopilotTurnOptions } from './types';

export interface AnswerStreamer {
  /** The text sent so far. */
  readonly shownText: string;
  /** Adds a whole line of output, which may be a log line. */
  line(line: string): void;
  /** Adds a chunk of the answer. */
  text(text: string): void;
  /**
   * Starts a new paragraph with the next text, e.g. after the agent has used one of its own tools.
   */
  endParagraph(): void;
  /** The tool made progress: keeps the text so far, and clears `lastFailure`. */
  markProgress(): void;
  /** A message was interrupted: the next text replaces everything since the last `markProgress`. */
  discardPartial(): void;
  /** Reports that the tool retries a failed request, with the cause if it is known. */
  retry(attempt: string, cause?: string): void;
  /** The failure that the tool is retrying. Empty once it makes progress. */
  readonly lastFailure: string;
}

/** Streams an answer as it is written. Of a structured answer, streams only the draft. */
export function createAnswerStreamer({
  responseSchema,
  onProgress,
}: Pick<CopilotTurnOptions, 'responseSchema' | 'onProgress'>): AnswerStreamer {
  let shown = '';
  let committedLength = 0;
  let isInterrupted = false;
  let separator = '';
  let lastFailure = '';
  const createDraftSplitter = () =>
    createMarkerSplitter(DRAFT_BEGIN, DRAFT_END, (text, isDraft) => {
      if (isDraft) show(text);
    });
  let splitter = createDraftSplitter();

  function show(content: string): void {
    if (!content || !onProgress) return;
    if (isInterrupted) {
      isInterrupted = false;
      shown = shown.slice(0, committedLength);
      separator = shown && '\n\n';
      onProgress({ type: 'assistant_delta', content: shown, replaces: true });
    }
    const text = separator + content;
    separator = '';
    shown += text;
    onProgress({ type: 'assistant_delta', content: text });
  }

  return {
    get shownText() {
      return shown;
    },
    get lastFailure() {
      return lastFailure;
    },
    line(line) {
      const content = `${removeTerminalColors(line)}\n`;
      const text = content.trim();
      const isMarker = text === DRAFT_BEGIN || text === DRAFT_END;
      if (responseSchema) splitter.push(isMarker ? text : content);
      // A blank line separates paragraphs, so it is dropped before the first one.
      else if (text ? !isMarker && !isNoise(text) : shown) show(content);
    },
    text(text) {
      const content = removeTerminalColors(text);
      if (responseSchema) splitter.push(content);
      else show(content);
    },
    endParagraph() {
      if (shown) separator = '\n\n';
    },
    markProgress() {
      if (!isInterrupted) committedLength = shown.length;
      if (!lastFailure) return;
      lastFailure = '';
      const content = 'The connection is back. Waiting for the answer...';
      onProgress?.({ type: 'status', content, source: 'provider_progress' });
    },
    discardPartial() {
      isInterrupted = shown.length > committedLength;
      splitter = createDraftSplitter();
    },
    retry(attempt, cause = '') {
      lastFailure = cause || attempt;
      const content = `${cause} ${attempt}`.trim();
      onProgress?.({ type: 'status', content, source: 'provider_retry' });
    },
  };
}
