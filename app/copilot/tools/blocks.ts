/** Parses and removes the hidden tool-call blocks that follow an agent's visible answer. */
import { removeTerminalColors } from '../../shared/agent-texts';
import type { CopilotToolResult } from '../../shared/copilot-messages';
import { parseJson } from '../../shared/json';
import { isRecord, readList, readRecord, readText } from '../../shared/value-readers';
import {
  MAX_CALLS,
  readWatchlistCopilotToolCall,
  type KnownToolCall,
  type ToolCallMarkers,
} from '../turns';

interface InlineToolCalls {
  toolCalls: KnownToolCall[];
  /** Of the calls that can't be run, so that none is lost unnoticed. */
  failures: CopilotToolResult[];
  assistantMessage: string;
}

/**
 * An unclosed block extends to the end of the text. The markers have no special regex characters.
 */
const matchBlocks = ({ begin, end }: ToolCallMarkers) =>
  new RegExp(`${begin}(.*?)(?:${end}|$)`, 'gs');

const fail = (name: string, error: string): CopilotToolResult => ({
  toolCallId: '',
  name,
  status: 'failed',
  artifact: null,
  error,
});

/**
 * Accepts `{toolCalls, assistantMessage}` or a plain list of calls, optionally in a JSON code
 * fence. Returns null if the text is neither.
 */
function parseWatchlistCopilotToolCallEnvelope(text: string) {
  const json = text
    .trim()
    .replace(/^```(?:json)?/i, '')
    .replace(/```$/, '');
  const value = parseJson(json.trim());
  const entries = isRecord(value) ? value['toolCalls'] : value;
  if (!Array.isArray(entries)) return null;
  return { entries, assistantMessage: readText(readRecord(value)['assistantMessage']) };
}

function readBlocks(markers: ToolCallMarkers, text: string): InlineToolCalls {
  const blocks = [...removeTerminalColors(text).matchAll(matchBlocks(markers))]
    .filter(([, block = '']) => block.trim())
    .map(([, block = '']) => parseWatchlistCopilotToolCallEnvelope(block));
  // An agent that corrects its answer may repeat a call.
  const entries = new Map(
    blocks
      .flatMap((block) => readList(block?.entries))
      .map((entry) => [JSON.stringify({ ...readRecord(entry), id: null }), entry]),
  );
  const calls = [...entries.values()].map((entry, index) => ({
    name: readText(readRecord(entry)['name']),
    call: readWatchlistCopilotToolCall(entry, index),
  }));
  const known = calls.flatMap(({ call }) => call ?? []);
  return {
    toolCalls: known.slice(0, MAX_CALLS),
    failures: [
      ...(blocks.includes(null)
        ? [fail('', "The answer asks for an action that can't be read. Please ask again.")]
        : []),
      ...calls
        .filter(({ call }) => !call)
        .map(({ name }) => fail(name, `The app has no action "${name}".`)),
      ...known
        .slice(MAX_CALLS)
        .map(({ name }) => fail(name, `One answer can ask for up to ${MAX_CALLS} actions.`)),
    ],
    assistantMessage: blocks.find((block) => block?.assistantMessage)?.assistantMessage ?? '',
  };
}

/** Returns the calls of the first text that has any. */
export function extractWatchlistCopilotInlineToolCalls(
  markers: ToolCallMarkers,
  ...candidates: string[]
): InlineToolCalls {
  const found = candidates.map((text) => readBlocks(markers, text));
  return (
    found.find(({ toolCalls }) => toolCalls.length > 0) ??
    found.find(({ failures }) => failures.length > 0) ?? {
      toolCalls: [],
      failures: [],
      assistantMessage: '',
    }
  );
}

/** Returns the visible part of the answer. */
export const removeWatchlistCopilotInlineToolCalls = (markers: ToolCallMarkers, answer: string) =>
  removeTerminalColors(answer).replace(matchBlocks(markers), '').trim();
