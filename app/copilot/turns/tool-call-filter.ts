import { removeTerminalColors } from '../../shared/agent-texts';
import { createMarkerSplitter } from './marker-splitter';
import type { ToolCallMarkers } from './stream-markers';

export interface ToolCallFilter {
  /** Adds a chunk of the answer and returns its visible text. */
  push(text: string): string[];
  /** Returns the remaining visible text at the end of the answer. */
  flush(): string[];
}

/** Removes the tool calls from a streamed chat answer. */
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
