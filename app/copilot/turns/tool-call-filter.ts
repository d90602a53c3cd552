import { removeTerminalColors } from '../../shared/agent-texts';
import { createMarkerSplitter } from './marker-splitter';
import {
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_BEGIN,
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_END,
} from './stream-markers';

export interface ToolCallFilter {
  /** Takes a piece of the answer and answers what of it the user sees. */
  push(text: string): string[];
  /** What is left to show at the end. */
  flush(): string[];
  /** What was held back: the tool calls, or the whole answer when it is JSON. */
  getHiddenText(): string;
}

/** Keeps the tool calls of a chat's answer out of what the user reads. */
export function createWatchlistCopilotToolCallBlockFilter(): ToolCallFilter {
  /** Its first letter tells whether an answer is JSON as a whole. */
  let kind: 'unknown' | 'text' | 'json' = 'unknown';
  let blanks = '';
  let json = '';
  let toolCalls = '';
  let visible: string[] = [];
  const splitter = createMarkerSplitter(
    WATCHLIST_COPILOT_TOOL_CALLS_JSON_BEGIN,
    WATCHLIST_COPILOT_TOOL_CALLS_JSON_END,
    (text, isCall) => {
      if (isCall) toolCalls += text;
      else visible.push(text);
    },
  );

  function takeVisible(): string[] {
    const texts = visible;
    visible = [];
    return texts;
  }

  return {
    push(text) {
      let piece = removeTerminalColors(text);
      if (kind === 'unknown') {
        piece = blanks + piece;
        blanks = '';
        if (piece.trim()) kind = piece.trimStart().startsWith('{') ? 'json' : 'text';
        else blanks = piece;
      }
      if (kind === 'json') json += piece;
      if (kind === 'text') splitter.push(piece);
      return takeVisible();
    },
    flush() {
      splitter.push(blanks);
      splitter.flush();
      return takeVisible();
    },
    getHiddenText: () => [toolCalls, json].filter(Boolean).join('\n'),
  };
}
