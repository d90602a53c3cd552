import { clipText, removeTerminalColors } from '../../shared/agent-texts';
import { isRecord } from '../../shared/value-readers';
import { isNoise } from './agent-output';
import { DRAFT_BEGIN, DRAFT_END } from './stream-markers';

const MAX_PROGRESS_CHARS = 900;

/** Returns the agent's plan or reasoning in a notification, or '' if there is none to show. */
export function readProgressText(params: unknown): string {
  if (!isRecord(params)) return '';
  const { delta, text, summary, content, message, item } = params;
  const candidates = [delta, text, summary, content, message];
  if (isRecord(item)) candidates.push(item['text'], item['summary']);
  const found = candidates.map(joinParts).find((candidate) => candidate.trim()) ?? '';
  const progress = removeTerminalColors(found).replaceAll('\r', '');
  const start = progress.trim();
  const isForUser =
    !isNoise(start) && !/^[{[]/.test(start) && ![DRAFT_BEGIN, DRAFT_END].includes(start);
  return isForUser ? clipText(progress, MAX_PROGRESS_CHARS) : '';
}

/** Converts the bold titles in Codex's reasoning to sentences. A title may still be incomplete. */
export function toSentences(markdown: string): string {
  return markdown
    .replace(/\*\*([^*]+?)[.:]?\*\*/g, ' $1. ')
    .replace(/[*`]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
}

/** Text may arrive as a list of parts. */
function joinParts(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(joinParts).join('');
  return isRecord(value) ? joinParts(value['text'] ?? value['content']) : '';
}
