/** Addresses of SEC EDGAR, and requests to it. */
import { createLogger } from '../platform/logger';
import { AppError, errorMessage, NotFoundError } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';
import type { ResearchConfig } from './config';

type SecConfig = ResearchConfig['sec'];

const logger = createLogger('SEC');

/** The largest company facts are about a third of this. */
const MAX_REPLY_BYTES = 25_000_000;

export const secTickersUrl = (sec: SecConfig) => `${sec.webBaseUrl}/files/company_tickers.json`;

/** `cik` has ten digits. */
export const secSubmissionsUrl = (sec: SecConfig, cik: string) =>
  `${sec.dataBaseUrl}/submissions/CIK${cik}.json`;

export const secCompanyFactsUrl = (sec: SecConfig, cik: string) =>
  `${sec.dataBaseUrl}/api/xbrl/companyfacts/CIK${cik}.json`;

/**
 * The folder takes the CIK without leading zeros and the accession number without hyphens:
 * 0000001234 and 0000001234-24-000005 give 1234/000000123424000005. A missing part gives null
 * instead of a broken link.
 */
export function secAccessionUrl(
  sec: SecConfig,
  cik: string,
  accessionNumber: string,
  primaryDocument: string,
): string | null {
  if (!cik || !accessionNumber || !primaryDocument) return null;
  const folder = `${cik.replace(/^0+/, '')}/${accessionNumber.replaceAll('-', '')}`;
  return `${sec.webBaseUrl}/Archives/edgar/data/${folder}/${primaryDocument}`;
}

async function download(url: string, { userAgent, timeoutMs }: SecConfig): Promise<string> {
  const headers = { 'User-Agent': userAgent, Accept: 'application/json' };
  // The signal also covers reading the body, so a reply that starts in time but stalls is aborted
  // too.
  const response = await fetch(url, { headers, signal: AbortSignal.timeout(timeoutMs) });
  if (!response.ok) {
    // The unread body is cancelled to release the connection.
    await response.body?.cancel();
    logger.warn(`HTTP ${response.status} from ${url}`);
    const message = `HTTP ${response.status} from the SEC`;
    // A 404 has its own class, so that a caller can tell a missing document from a failed request.
    throw response.status === 404 ? new NotFoundError(message) : new AppError(message);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    size += chunk.length;
    // Checked while reading, so an oversized reply is dropped before it is held in full.
    if (size > MAX_REPLY_BYTES) throw new AppError('The reply from the SEC is too large');
    chunks.push(chunk);
  }
  // Decoded only once joined, since a character of several bytes may be split between two chunks.
  return Buffer.concat(chunks).toString('utf8');
}

/** `isExpected` keeps error objects that are returned with status 200 out of the cache. */
export async function fetchJsonWithTimeout(
  url: string,
  sec: SecConfig,
  isExpected: (reply: Record<string, unknown>) => boolean,
): Promise<Record<string, unknown>> {
  let text: string;
  try {
    text = await download(url, sec);
  } catch (error) {
    if (error instanceof AppError) throw error;
    // `fetch` reports a network failure as a general error with the real reason in `cause`.
    // Without a cause, the error itself is used.
    const { name, cause = error } = error as Error;
    throw new AppError(
      name === 'TimeoutError'
        ? `No reply from the SEC within ${sec.timeoutMs / 1000} s`
        : `The SEC can't be reached: ${errorMessage(cause, 'network error')}`,
      { cause },
    );
  }
  const reply = parseJsonRecord(text);
  if (!reply || !isExpected(reply)) throw new AppError("The reply from the SEC can't be read");
  return reply;
}
