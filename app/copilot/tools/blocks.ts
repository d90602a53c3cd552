/** Reads and removes the hidden blocks of tool calls that follow an agent's visible answer. */
import { removeTerminalColors } from '../../shared/agent-texts';
import { parseJson } from '../../shared/json';
import { isRecord } from '../../shared/value-readers';
import {
  normalizeWatchlistCopilotToolCalls,
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_BEGIN as BEGIN,
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_END as END,
  type KnownToolCall,
} from '../turns';

interface CopilotToolCallEnvelope {
  toolCalls: KnownToolCall[];
  assistantMessage: string;
}

/** A block that is never closed runs to the end of the text. The markers need no escaping. */
const blockPattern = new RegExp(`${BEGIN}(.*?)(?:${END}|$)`, 'gs');

/** Takes `{toolCalls, assistantMessage}` or a bare list of calls, also in a JSON code fence. */
function parseWatchlistCopilotToolCallEnvelope(text: string): CopilotToolCallEnvelope {
  const json = text
    .trim()
    .replace(/^```(?:json)?/i, '')
    .replace(/```$/, '');
  const value = parseJson(json.trim());
  const { toolCalls, assistantMessage } = isRecord(value)
    ? value
    : { toolCalls: value, assistantMessage: '' };
  return {
    toolCalls: normalizeWatchlistCopilotToolCalls(toolCalls),
    assistantMessage: typeof assistantMessage === 'string' ? assistantMessage : '',
  };
}

/** Returns the first envelope with a call: in each candidate its blocks, then the text as a whole. */
export function extractWatchlistCopilotInlineToolCalls(
  ...candidates: string[]
): CopilotToolCallEnvelope {
  const found = candidates
    .map(removeTerminalColors)
    .flatMap((text) => {
      const blocks = [...text.matchAll(blockPattern)].map(([, block = '']) => block);
      return /^\s*(?:\{|```)/.test(text) ? [...blocks, text] : blocks;
    })
    .map(parseWatchlistCopilotToolCallEnvelope)
    .find(({ toolCalls }) => toolCalls.length > 0);
  return found ?? { toolCalls: [], assistantMessage: '' };
}

/** Returns the answer as the user sees it. */
export function removeWatchlistCopilotInlineToolCalls(answer: string): string {
  let text = removeTerminalColors(answer);
  // What stood around a block may join into another marker.
  while (text.includes(BEGIN)) text = text.replace(blockPattern, '');
  const { toolCalls, assistantMessage } = parseWatchlistCopilotToolCallEnvelope(text);
  return toolCalls.length > 0 ? assistantMessage : text.trim();
}
