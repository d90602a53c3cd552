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
  /** Reports that the tool tries a failed request again, as the turn's status. */
  retry(content: string): void;
}

/** Shows an answer while it is written: all of a text, of a structured answer only its draft. */
export function createAnswerStreamer({
  responseSchema,
  onProgress,
}: Pick<CopilotTurnOptions, 'responseSchema' | 'onProgress'>): AnswerStreamer {
  let hasStreamed = false;
  let separator = '';
  const splitter = createMarkerSplitter(DRAFT_BEGIN, DRAFT_END, (text, isDraft) => {
    if (isDraft) show(text);
  });

  function show(content: string): void {
    if (!content || !onProgress) return;
    hasStreamed = true;
    onProgress({ type: 'assistant_delta', content: separator + content });
    separator = '';
  }

  return {
    get hasStreamed() {
      return hasStreamed;
    },
    line(line) {
      const content = `${removeTerminalColors(line)}\n`;
      const text = content.trim();
      const isMarker = text === DRAFT_BEGIN || text === DRAFT_END;
      if (responseSchema) splitter.push(isMarker ? text : content);
      // A blank line parts paragraphs, so it counts once there are any.
      else if (text ? !isMarker && !isNoise(text) : hasStreamed) show(content);
    },
    text(text) {
      const content = removeTerminalColors(text);
      if (responseSchema) splitter.push(content);
      else show(content);
    },
    endParagraph() {
      if (hasStreamed) separator = '\n\n';
    },
    retry: (content) => onProgress?.({ type: 'status', content, source: 'provider_progress' }),
  };
}
