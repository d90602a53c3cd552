import { removeTerminalColors } from '../../shared/agent-texts';
import { isNoise } from './agent-output';
import { createMarkerSplitter } from './marker-splitter';
import { DRAFT_BEGIN, DRAFT_END } from './stream-markers';
import type { CopilotTurnOptions } from './types';

export interface AnswerStreamer {
  /** Whether anything was shown. */
  readonly hasStreamed: boolean;
  /** Takes a whole line that the tool printed, which may be noise. */
  line(line: string): void;
  /** Takes a piece of the answer. */
  text(text: string): void;
  /** The next text begins a new paragraph, as after a call of the agent's own tools. */
  endParagraph(): void;
  /** The tool gets on: what was shown stays, and an earlier failure is over. */
  proceed(): void;
  /** A message was broken off: the next text replaces what was shown since `proceed`. */
  restart(): void;
  /** Reports that the tool tries a failed request again, and why if it tells. */
  retry(attempt: string, cause?: string): void;
  /** Why the latest request failed; empty once the tool has got on. */
  readonly lastFailure: string;
}

/** Shows an answer while it is written: all of a text, of a structured answer only its draft. */
export function createAnswerStreamer({
  responseSchema,
  onProgress,
}: Pick<CopilotTurnOptions, 'responseSchema' | 'onProgress'>): AnswerStreamer {
  let shown = '';
  let keptLength = 0;
  let isBroken = false;
  let separator = '';
  let lastFailure = '';
  const createDraftSplitter = () =>
    createMarkerSplitter(DRAFT_BEGIN, DRAFT_END, (text, isDraft) => {
      if (isDraft) show(text);
    });
  let splitter = createDraftSplitter();

  function show(content: string): void {
    if (!content || !onProgress) return;
    if (isBroken) {
      isBroken = false;
      shown = shown.slice(0, keptLength);
      separator = shown && '\n\n';
      onProgress({ type: 'assistant_delta', content: shown, replaces: true });
    }
    const text = separator + content;
    separator = '';
    shown += text;
    onProgress({ type: 'assistant_delta', content: text });
  }

  return {
    get hasStreamed() {
      return shown !== '';
    },
    get lastFailure() {
      return lastFailure;
    },
    line(line) {
      const content = `${removeTerminalColors(line)}\n`;
      const text = content.trim();
      const isMarker = text === DRAFT_BEGIN || text === DRAFT_END;
      if (responseSchema) splitter.push(isMarker ? text : content);
      // A blank line parts paragraphs, so it counts once there are any.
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
    proceed() {
      if (!isBroken) keptLength = shown.length;
      if (!lastFailure) return;
      lastFailure = '';
      const content = 'The connection is back. Waiting for the answer...';
      onProgress?.({ type: 'status', content, source: 'provider_progress' });
    },
    restart() {
      isBroken = shown.length > keptLength;
      splitter = createDraftSplitter();
    },
    retry(attempt, cause = '') {
      lastFailure = cause || attempt;
      const content = `${cause} ${attempt}`.trim();
      onProgress?.({ type: 'status', content, source: 'provider_retry' });
    },
  };
}
