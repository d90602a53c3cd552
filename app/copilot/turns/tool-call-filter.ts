import { removeTerminalColors } from '../../shared/agent-texts';
import { createMarkerSplitter } from './marker-splitter';
import type { ToolCallMarkers } from './stream-markers';

export interface ToolCallFilter {
  /** Takes a piece of the answer and returns what of it the user sees. */
  push(text: string): string[];
  /** What is left to show at the end. */
  flush(): string[];
}

/** Keeps the tool calls of a chat's answer out of what the user reads. */
export function createWatchlistCopilotToolCallBlockFilter(
  markers: ToolCallMarkers,
): ToolCallFilter {
  let visible: string[] = [];
  const splitter = createMarkerSplitter(markers.begin, markers.end, (text, isCall) => {
    if (!isCall) visible.push(text);
  });

  function takeVisible(): string[] {
    const texts = visible;
    visible = [];
    return texts;
  }

  return {
    push(text) {
      splitter.push(removeTerminalColors(text));
      return takeVisible();
    },
    flush() {
      splitter.flush();
      return takeVisible();
    },
  };
}
