import { z } from 'zod';
import { AppError, errorMessage } from '../../../shared/errors';
import type { AlpacaBrokerConfig } from '../../types';

export interface AlpacaRequest<Answer> {
  method: 'GET' | 'POST' | 'PATCH' | 'DELETE';
  path: string;
  query?: Record<string, string>;
  body?: object;
  /** What the answer must be: one of another kind tells nothing of positions or orders. */
  answer: z.ZodType<Answer>;
}

export type AlpacaClient = <Answer>(
  access: AlpacaBrokerConfig,
  request: AlpacaRequest<Answer>,
) => Promise<Answer>;

const refusalSchema = z.object({
  message: z.string().optional().catch(undefined),
  error: z.string().optional().catch(undefined),
});

function parseJson(text: string): unknown {
  try {
    return text === '' ? null : JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Alpaca's own words, where it has any. */
function describeRefusal(status: number, text: string, answer: unknown): string {
  const { message, error } = refusalSchema.safeParse(answer).data ?? {};
  const unread = answer === undefined ? text : '';
  return message || error || unread || `Alpaca request failed with HTTP ${status}`;
}

/** `fetch` itself says only that it failed; the reason lies underneath. */
function describeFailure(error: unknown): string {
  const { cause } = error as Error;
  const code = cause instanceof Error && 'code' in cause ? String(cause.code) : '';
  return errorMessage(cause, code) || errorMessage(error, 'no answer');
}

/** Sends single requests with the user's keys. None is repeated: an order could be placed twice. */
export function createAlpacaClient(timeoutMs: number): AlpacaClient {
  async function exchange(
    access: AlpacaBrokerConfig,
    { method, path, query, body }: AlpacaRequest<unknown>,
  ): Promise<{ status: number; text: string }> {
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
        // Followed, it would hand the keys to another host and turn an order into a mere question.
        redirect: 'manual',
        signal: AbortSignal.timeout(timeoutMs),
      });
      return { status: response.status, text: await response.text() };
    } catch (error) {
      const isTimeout = error instanceof Error && error.name === 'TimeoutError';
      throw new AppError(
        isTimeout
          ? `Alpaca request timed out: ${method} ${path}`
          : `Alpaca can't be reached: ${describeFailure(error)}`,
        { cause: error },
      );
    }
  }

  return async (access, request) => {
    const { status, text } = await exchange(access, request);
    const answer = parseJson(text);
    if (status < 200 || status > 299) throw new AppError(describeRefusal(status, text, answer));
    const { success, data, error } = request.answer.safeParse(answer);
    if (success && answer !== undefined) return data;
    const { method, path } = request;
    throw new AppError(`Alpaca sent an answer that can't be read: ${method} ${path}`, {
      cause: error,
    });
  };
}
