import { STATUS_CODES } from 'node:http';
import type * as z from 'zod';
import {
  codedText,
  fillCodedText,
  type CodedText,
  type TextCode,
} from '../../../shared/coded-texts';
import { AppError, errorMessage } from '../../../shared/errors';
import { parseJson } from '../../../shared/json';
import { maskSecrets } from '../../../shared/redaction';
import { isRecord, readRecord, readText } from '../../../shared/value-readers';
import type { AlpacaBrokerConfig } from '../../types';

export interface AlpacaRequest<Answer> {
  method: 'GET' | 'POST' | 'PATCH' | 'DELETE';
  path: string;
  query?: Record<string, string>;
  body?: object;
  /** Shortens the usual timeout. */
  timeoutMs?: number;
  /** The expected schema: a reply of any other shape is an error, never an empty result. */
  answer: z.ZodType<Answer>;
}

export type AlpacaClient = <Answer>(request: AlpacaRequest<Answer>) => Promise<Answer>;

const knownRefusals: readonly (readonly [RegExp, TextCode])[] = [
  [/wash trade/i, 'ALPACA_WASH_TRADE'],
  [/insufficient buying power/i, 'ALPACA_BUYING_POWER'],
  [/insufficient qty.*available: (?<available>[\d.]+)/i, 'ALPACA_SHARES_TAKEN'],
  [/cannot open a .* order is open/i, 'ALPACA_OPPOSITE_ORDER'],
  [/stop_loss\.stop_price must be/i, 'ALPACA_STOP_TOO_NEAR'],
];

function explainRefusal(reason: string): CodedText | null {
  for (const [pattern, code] of knownRefusals) {
    const match = pattern.exec(reason);
    if (match) return fillCodedText(code, match.groups);
  }
  return null;
}

/**
 * Returns Alpaca's own error message, if there is one, without its markup, and what became of the
 * request. Alpaca's refusals are about the request. Beyond its rate limit, and where a proxy has
 * answered, it has reached nobody who could have carried it out.
 */
function toRefusal(status: number, text: string, answer: unknown): AppError {
  const { message, error } = readRecord(answer);
  const unread = answer === undefined ? text : '';
  const given = readText(message) || readText(error) || unread;
  const reason = given.replace(/\s*<\/?[a-z][^>]*>\s*/gi, ' ').trim();
  const known = explainRefusal(reason);
  // Alpaca would take it once the user's own order is gone, but doesn't say so.
  if (known?.code === 'ALPACA_WASH_TRADE') return new AppError(known, { outcome: 'notSent' });
  const isAnswered = isRecord(answer) && status !== 429;
  const outcome = status >= 500 ? 'unknown' : isAnswered ? 'refused' : 'notSent';
  const failure = `Alpaca request failed with HTTP ${status}`;
  // A proxy in front of Alpaca answers with a whole page.
  const isPage = /<(?:!doctype|html|body)\b/i.test(text);
  const words = isPage ? `${failure}: ${STATUS_CODES[status] ?? 'unknown'}` : reason || failure;
  return new AppError(known ?? words, { outcome });
}

/** With these errors no connection was made, so the request was never sent. */
const unconnectedCodes = [
  'ECONNREFUSED',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ENOTFOUND',
  'EAI_AGAIN',
  'UND_ERR_CONNECT_TIMEOUT',
];

/** Alpaca, or a proxy in front of it, may quote the keys. */
const hideKeys = (text: string, { apiKeyId, apiSecretKey }: AlpacaBrokerConfig) =>
  maskSecrets(text, [apiSecretKey, apiKeyId]);

function toConnectionError(
  error: unknown,
  { method, path }: AlpacaRequest<unknown>,
  access: AlpacaBrokerConfig,
): AppError {
  if (error instanceof Error && error.name === 'TimeoutError') {
    const timeout = codedText('ALPACA_TIMEOUT', { request: `${method} ${path}` });
    return new AppError(timeout, { outcome: 'unknown', cause: error });
  }
  // Without a cause, `fetch` has rejected a header, and its message would reveal the key.
  if (error instanceof TypeError && !error.cause) {
    return new AppError('The Alpaca API key or secret key holds an invalid character.');
  }
  // The message of `fetch` is only "fetch failed"; the reason is in its cause.
  const { cause } = error as Error;
  const code = cause instanceof Error && 'code' in cause ? String(cause.code) : '';
  const outcome = unconnectedCodes.includes(code) ? 'notSent' : 'unknown';
  const reason = hideKeys(errorMessage(cause, code) || errorMessage(error, 'no answer'), access);
  // The cause isn't attached: it may hold the raw response, which would be logged.
  return new AppError(codedText('ALPACA_UNREACHABLE', { reason }), { outcome });
}

/**
 * Sends each request once. There are no retries, since they could place an order twice. `onDate`
 * receives Alpaca's time with each reply.
 */
export function createAlpacaClient(
  access: AlpacaBrokerConfig,
  maxTimeoutMs: number,
  onDate: (date: number) => void,
): AlpacaClient {
  async function exchange(
    request: AlpacaRequest<unknown>,
  ): Promise<{ status: number; text: string }> {
    const { method, path, query, body, timeoutMs = maxTimeoutMs } = request;
    const search = query ? `?${new URLSearchParams(query).toString()}` : '';
    try {
      const response = await fetch(`${access.baseUrl}${path}${search}`, {
        method,
        headers: {
          'APCA-API-KEY-ID': access.apiKeyId,
          'APCA-API-SECRET-KEY': access.apiSecretKey,
          Accept: 'application/json',
          ...(body && { 'Content-Type': 'application/json' }),
        },
        ...(body && { body: JSON.stringify(body) }),
        // Following a redirect would send the keys to another host, and turn a POST into a GET.
        redirect: 'manual',
        signal: AbortSignal.timeout(Math.min(timeoutMs, maxTimeoutMs)),
      });
      onDate(Date.parse(response.headers.get('date') ?? ''));
      const text = await response.text();
      return { status: response.status, text: response.ok ? text : hideKeys(text, access) };
    } catch (error) {
      throw toConnectionError(error, request, access);
    }
  }

  return async (request) => {
    const { status, text } = await exchange(request);
    const answer = text === '' ? null : parseJson(text);
    if (status < 200 || status > 299) throw toRefusal(status, text, answer);
    const { success, data, error } = request.answer.safeParse(answer);
    if (success && answer !== undefined) return data;
    const { method, path } = request;
    throw new AppError(`Alpaca sent an answer that can't be read: ${method} ${path}`, {
      outcome: 'unknown',
      cause: error,
    });
  };
}
