import { InvalidInputError } from '../../shared/errors';
import type { TradeAssistantTurn } from '../../shared/trade-assistant';
import { isRecord, readRecord } from '../../shared/value-readers';
import { getCustomTextLimit } from '../config';
import {
  readChoice,
  readContext,
  readCustomText,
  readSymbol,
  readTextField,
} from '../request-fields';

const MAX_HISTORY_MESSAGES = 4;

export type TradeQuestion = ReturnType<typeof readTradeQuestion>;

export function readTradeQuestion(body: unknown) {
  const fields = readRecord(body);
  const question = {
    symbol: readSymbol(fields),
    context: readContext(fields),
    language: readChoice(fields, 'language', ['en', 'he'], 'en'),
    provider: readChoice(fields, 'provider', ['codex', 'gemini'], 'gemini'),
    mode: readChoice(fields, 'mode', ['initial', 'follow_up'], 'initial'),
    customText: readCustomText(fields, getCustomTextLimit()),
    followUpText: readTextField(fields, 'followUpText'),
    history: readHistory(fields['history']),
  };
  if (question.mode === 'follow_up' && !question.followUpText) {
    throw new InvalidInputError('followUpText is required when mode is "follow_up"');
  }
  return question;
}

/** Returns the last non-empty messages. */
function readHistory(history: unknown): TradeAssistantTurn[] {
  if (!Array.isArray(history)) return [];
  const turns = history.filter(isRecord).flatMap((turn): TradeAssistantTurn[] => {
    const { role } = turn;
    const messageMarkdown = readTextField(turn, 'messageMarkdown');
    if (role !== 'user' && role !== 'assistant') return [];
    return messageMarkdown ? [{ role, messageMarkdown }] : [];
  });
  return turns.slice(-MAX_HISTORY_MESSAGES);
}
