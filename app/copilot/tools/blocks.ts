/** Reads and removes the hidden blocks of tool calls that follow an agent's visible answer. */
import { removeTerminalColors } from '../../shared/agent-texts';
import { parseJson } from '../../shared/json';
import { isRecord } from '../../shared/value-readers';
import {
  normalizeWatchlistCopilotToolCalls,
  type KnownToolCall,
  type ToolCallMarkers,
} from '../turns';

interface CopilotToolCallEnvelope {
  toolCalls: KnownToolCall[];
  assistantMessage: string;
}

/** A block that is never closed runs to the end of the text. The markers need no escaping. */
const matchBlocks = ({ begin, end }: ToolCallMarkers) =>
  new RegExp(`${begin}(.*?)(?:${end}|$)`, 'gs');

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

/** Returns the first envelope with a call, from the blocks of each candidate in turn. */
export function extractWatchlistCopilotInlineToolCalls(
  markers: ToolCallMarkers,
  ...candidates: string[]
): CopilotToolCallEnvelope {
  const found = candidates
    .flatMap((text) => [...removeTerminalColors(text).matchAll(matchBlocks(markers))])
    .map(([, block = '']) => parseWatchlistCopilotToolCallEnvelope(block))
    .find(({ toolCalls }) => toolCalls.length > 0);
  return found ?? { toolCalls: [], assistantMessage: '' };
}

/** Returns the answer as the user sees it. */
export const removeWatchlistCopilotInlineToolCalls = (markers: ToolCallMarkers, answer: string) =>
  removeTerminalColors(answer).replace(matchBlocks(markers), '').trim();
