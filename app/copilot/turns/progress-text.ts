import { clipText, removeTerminalColors } from '../../shared/agent-texts';
import { isRecord } from '../../shared/value-readers';
import { isNoise } from './agent-output';
import { DRAFT_BEGIN, DRAFT_END } from './stream-markers';

const MAX_PIECE = 900;

/** What a notification tells of the agent's plans and thoughts, if it is anything for the user. */
export function readProgressText(params: unknown): string {
  if (!isRecord(params)) return '';
  const { delta, text, summary, content, message, item } = params;
  const candidates = [delta, text, summary, content, message];
  if (isRecord(item)) candidates.push(item['text'], item['summary']);
  const found = candidates.map(joinPieces).find((candidate) => candidate.trim()) ?? '';
  const progress = removeTerminalColors(found).replaceAll('\r', '');
  const start = progress.trim();
  const isForUser =
    !isNoise(start) && !/^[{[]/.test(start) && ![DRAFT_BEGIN, DRAFT_END].includes(start);
  return isForUser ? clipText(progress, MAX_PIECE) : '';
}

/** Codex heads each part of its thoughts with a bold title, of which a piece may be missing yet. */
export function toSentences(markdown: string): string {
  return markdown
    .replace(/\*\*([^*]+?)[.:]?\*\*/g, ' $1. ')
    .replace(/[*`]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
}

/** A text may come as a list of pieces. */
function joinPieces(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(joinPieces).join('');
  return isRecord(value) ? joinPieces(value['text'] ?? value['content']) : '';
}
