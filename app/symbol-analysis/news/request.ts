/*
 * Turns the body of a news request into a `NewsRequest`. Unusable options are replaced by defaults
 * or moved into their range, not rejected.
 */
import { clamp } from '../../shared/clamp';
import { readRecord, toBooleanFlag } from '../../shared/value-readers';
import { readSymbol, readTextField } from '../request-fields';

const MAX_COMPANY_NAME = 120;

export type NewsRequest = ReturnType<typeof readNewsRequest>;

export function readNewsRequest(body: unknown) {
  const fields = readRecord(body);
  // Any other provider, including a missing or unknown one, means Codex.
  const usesClaude = readTextField(fields, 'provider').toLowerCase() === 'claude';
  return {
    symbol: readSymbol(fields),
    provider: usesClaude ? ('claude' as const) : ('codex' as const),
    companyName: readTextField(fields, 'companyName').slice(0, MAX_COMPANY_NAME),
    maxItems: readItemCount(fields['maxItems']),
    forceRefresh: toBooleanFlag(fields['forceRefresh']),
    cacheOnly: toBooleanFlag(fields['cacheOnly']),
  };
}

/**
 * A missing value or a text such as 'many' gives NaN and so 5, whereas null counts as 0 and is
 * raised to 1.
 */
function readItemCount(value: unknown): number {
  // `Number` throws for an object such as `{ toString: 1 }`.
  const count = typeof value === 'object' && value !== null ? NaN : Number(value);
  return Number.isFinite(count) ? clamp(Math.floor(count), 1, 10) : 5;
}
