import { textOfReply } from '../../../shared/api';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import { errorText } from '../../../shared/errors';
import { parseJson } from '../../../shared/json';
import { readRecord } from '../../../shared/value-readers';
import { ApiRequestError } from './http-client';

const MAX_TEXT_LENGTH = 600;

const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** Returns what to tell the user about an error, preferring the server's own reason. */
export function requestErrorText(error: unknown, fallback: string | CodedText): CodedText {
  const thrown = errorText(error, '');
  const spare = typeof fallback === 'string' ? { text: fallback } : fallback;
  const own = thrown.text.trim() ? { ...thrown, text: thrown.text.trim() } : spare;
  const reply = textOfReply(error instanceof ApiRequestError ? readRecord(error.body) : {});
  const text = trimmedText(reply.text);
  return text || reply.code ? { ...reply, text: text || own.text } : own;
}

/** Returns what to tell the user about an order, a change or a cancel that has failed. */
export function orderErrorText(error: unknown, fallback: string | CodedText): CodedText {
  const reason = requestErrorText(error, fallback);
  // The server's own answer says what became of it.
  const isUnanswered = error instanceof ApiRequestError && error.status === null;
  return isUnanswered ? codedText('MAY_HAVE_REACHED_BROKER', { reason: [reason] }) : reason;
}

/** `requestErrorText` in English. */
export const requestErrorMessage = (error: unknown, fallback: string) =>
  requestErrorText(error, fallback).text;

/** Returns what the agent or helper behind a failed request reported, else `requestErrorMessage`. */
export function requestErrorDetails(error: unknown, fallback: string): string {
  const body = error instanceof ApiRequestError ? readRecord(error.body) : {};
  return trimmedText(body['details']) || requestErrorMessage(error, fallback);
}

const entities: Record<string, string> = {
  '&nbsp;': ' ',
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
};

function describeHtmlPage(page: string): string {
  const [, content = ''] =
    /<pre\b[^>]*>([\s\S]*?)<\/pre>/i.exec(page) ??
    /<title\b[^>]*>([\s\S]*?)<\/title>/i.exec(page) ??
    [];
  const message = content
    .replace(/<[^>]*>/g, ' ')
    .trim()
    .replace(
      /&(?:nbsp|amp|lt|gt|quot|#39);/gi,
      (entity) => entities[entity.toLowerCase()] ?? entity,
    );
  return message.trim()
    ? `Server returned an HTML error page: ${message}`
    : 'Server returned an HTML error page instead of an API response.';
}

/** Extracts the user-facing message from an error body, which may be JSON, HTML or plain text. */
export function extractServerErrorText(body: string, fallback: string): string {
  const text = body.trim();
  if (!text) return fallback;
  const { error, message } = readRecord(parseJson(text));
  const reason = trimmedText(error || message);
  if (reason) return reason;
  if (/<\/html>|<(?:!doctype|html|head|body|pre)\b/i.test(text)) return describeHtmlPage(text);
  return text.length > MAX_TEXT_LENGTH ? `${text.slice(0, MAX_TEXT_LENGTH - 3)}...` : text;
}

/** Builds the error for a failed response; `label` names the request. */
export async function buildResponseError(response: Response, label: string): Promise<Error> {
  const body = await response.text().catch(() => '');
  const detail = extractServerErrorText(body, label);
  const status = `${response.status} ${response.statusText}`.trim();
  return new Error(`${label}: ${status}${detail === label ? '' : ` - ${detail}`}`);
}
