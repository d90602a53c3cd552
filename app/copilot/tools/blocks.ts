/** Parses and removes the hidden tool-call blocks that follow an agent's visible answer. */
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

/**
 * An unclosed block extends to the end of the text. The markers have no special regex characters.
 */
const matchBlocks = ({ begin, end }: ToolCallMarkers) =>
  new RegExp(`${begin}(.*?)(?:${end}|$)`, 'gs');

/**
 * Accepts `{toolCalls, assistantMessage}` or a plain list of calls, optionally in a JSON code
 * fence.
 */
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

/** Returns the first envelope with a known tool call. Searches the candidates in order. */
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

/** Returns the visible part of the answer. */
export const removeWatchlistCopilotInlineToolCalls = (markers: ToolCallMarkers, answer: string) =>
  removeTerminalColors(answer).replace(matchBlocks(markers), '').trim();
