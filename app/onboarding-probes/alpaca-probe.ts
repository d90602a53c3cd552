/** Tests a pair of Alpaca keys against the account endpoint. */
import { errorMessage } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';
import type { AlpacaTestReply } from '../shared/onboarding';
import { maskSecrets } from '../shared/redaction';
import { readText } from '../shared/value-readers';
import type { AlpacaTestTarget } from './types';

const TEST_TIMEOUT_MS = 12_000;
const MAX_ERROR_LENGTH = 600;

export interface AlpacaProbeRequest extends AlpacaTestTarget {
  apiKey: string;
  secretKey: string;
  signal: AbortSignal;
  timeoutMs?: number;
}

export type AlpacaProbeResult = Omit<AlpacaTestReply, 'persisted' | 'restartRequired'>;

function maskIdentifier(value: unknown): string {
  const text = readText(value).trim();
  if (!text) return '';
  const [head, end] = text.length <= 6 ? [1, 1] : [2, 3];
  return `${text.slice(0, head)}***${text.slice(-end)}`;
}

const fail = (error: string): AlpacaProbeResult => ({ success: false, status: 'hard_fail', error });

async function readAccount(request: AlpacaProbeRequest): Promise<AlpacaProbeResult> {
  const { apiKey, secretKey, tradingMode, baseUrl, signal, timeoutMs = TEST_TIMEOUT_MS } = request;
  // `fetch` would reject such a header with an error that quotes it.
  if (/[^ -~]/.test(apiKey + secretKey)) {
    return fail('The API key or secret key holds a line break or another invalid character.');
  }
  const response = await fetch(`${baseUrl}/v2/account`, {
    headers: {
      'APCA-API-KEY-ID': apiKey,
      'APCA-API-SECRET-KEY': secretKey,
      Accept: 'application/json',
    },
    // A redirect would send the keys to another host.
    redirect: 'manual',
    signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
  });
  const text = await response.text();
  const body = parseJsonRecord(text);
  if (!response.ok) {
    const reason = body ? readText(body['message']) || readText(body['error']) : text.trim();
    const httpStatus = response.status;
    return { ...fail(reason || `Alpaca returned HTTP ${httpStatus}.`), httpStatus };
  }
  if (!body) return fail('Alpaca sent an answer that is not an account.');
  return {
    success: true,
    status: 'ok',
    accountId: maskIdentifier(body['account_number'] || body['id']),
    tradingMode,
    paper: tradingMode === 'paper',
    accountStatus: readText(body['status']) || null,
  };
}

function describeSilence(error: unknown): string {
  if (error instanceof Error && error.name === 'TimeoutError')
    return 'Alpaca connection timed out.';
  // `fetch` only reports that it failed; the reason is in `cause`.
  const cause = error instanceof Error ? error.cause : undefined;
  const reason = errorMessage(cause, '') || errorMessage(error, 'no answer');
  return `Could not connect to Alpaca: ${reason}`;
}

/** Never rejects. The result contains neither key, even if the server quotes one. */
export async function testAlpacaConnection(
  request: AlpacaProbeRequest,
): Promise<AlpacaProbeResult> {
  const startedAt = Date.now();
  const result = await readAccount(request).catch((error: unknown) => fail(describeSilence(error)));
  // The wizard stores errors in the page's storage.
  const error = maskSecrets(result.error ?? '', [request.secretKey, request.apiKey]);
  return {
    ...result,
    ...(error && { error: error.slice(0, MAX_ERROR_LENGTH) }),
    latencyMs: Date.now() - startedAt,
  };
}
