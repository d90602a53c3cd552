import { PYTHON_MISSING } from '../shared/api';
import { AppError, errorMessage } from '../shared/errors';
import {
  UNSUPPORTED_SYMBOL,
  type HistoricalBarsPayload,
  type HistoricalBarsRequest,
  type ProviderBarsPayload,
} from '../shared/historical-bars';
import type { MarketDataProviderHealth } from '../shared/market-data-providers';
import {
  createEmptyPayload,
  createFailurePayload,
  isEmptyPayload,
  isPartialPayload,
  createRefusalPayload,
  isNoDataMessage,
  addProviderDetails,
} from './historical-payloads';
import {
  findLostDates,
  keepDates,
  mergeReplies,
  type ProviderReply,
} from './merge-historical-bars';
import type { MarketDataHooks, MarketDataProvider } from './types';

interface ChainRequest {
  request: HistoricalBarsRequest;
  /** In order of preference. */
  chain: MarketDataProvider[];
  readHealth: (provider: MarketDataProvider) => MarketDataProviderHealth;
  hooks: Pick<MarketDataHooks, 'onProviderFailure' | 'onProviderSuccess'>;
  signal?: AbortSignal | undefined;
}

type Outcome =
  | { kind: 'complete'; payload: ProviderBarsPayload }
  /** Some days are missing. */
  | { kind: 'partial'; payload: ProviderBarsPayload }
  /** The provider works, but has no bars for the request. */
  | { kind: 'empty'; payload: ProviderBarsPayload; reason: string }
  | { kind: 'refused'; error: string; code: string }
  /** Has no payload if the provider threw an error. */
  | { kind: 'failed'; payload?: ProviderBarsPayload; reason: string };

/** Error codes that end the fallback, since every provider would fail in the same way. */
const finalCodes = [UNSUPPORTED_SYMBOL, PYTHON_MISSING];

async function requestBars(
  provider: MarketDataProvider,
  { request, signal }: ChainRequest,
): Promise<Outcome> {
  const { label } = provider;
  let payload: ProviderBarsPayload;
  try {
    payload = await provider.getHistoricalBars(request, signal);
  } catch (error) {
    signal?.throwIfAborted();
    const reason = errorMessage(error, 'unknown error');
    if (error instanceof AppError && error.code && finalCodes.includes(error.code)) {
      return { kind: 'refused', error: reason, code: error.code };
    }
    return isNoDataMessage(reason)
      ? { kind: 'empty', payload: createEmptyPayload(request, reason), reason }
      : { kind: 'failed', reason };
  }
  const [warning] = payload.warnings;
  if (!payload.success) {
    const reason = payload.error || warning || `${label} returned no usable historical data.`;
    const { code } = payload;
    if (code === UNSUPPORTED_SYMBOL) return { kind: 'refused', error: reason, code };
    return isEmptyPayload(payload)
      ? { kind: 'empty', payload: { ...payload, success: true }, reason }
      : { kind: 'failed', payload, reason };
  }
  if (payload.data.length === 0) {
    const reason = warning || payload.error || `${label} returned no historical bars.`;
    return { kind: 'empty', payload, reason };
  }
  return { kind: isPartialPayload(payload) ? 'partial' : 'complete', payload };
}

/**
 * Asks a single provider, without fallback. Its reply is returned even if it is partial or empty.
 */
export async function fetchFromProvider(
  provider: MarketDataProvider,
  chainRequest: ChainRequest,
): Promise<HistoricalBarsPayload> {
  const { request, readHealth, hooks } = chainRequest;
  const { id, label } = provider;
  const { available, runtimeError } = readHealth(provider);
  if (!available) {
    const reason = `${label} is unavailable${runtimeError ? `: ${runtimeError}` : '.'}`;
    return createFailurePayload(request, [id], [reason], provider);
  }
  const outcome = await requestBars(provider, chainRequest);
  if (outcome.kind === 'refused') return createRefusalPayload(request, [id], outcome);
  if (outcome.kind !== 'failed') {
    hooks.onProviderSuccess(provider);
    return addProviderDetails(provider, outcome.payload, [id]);
  }
  const { payload, reason } = outcome;
  hooks.onProviderFailure(provider, reason);
  const text = `${label}: ${reason}`;
  if (!payload) return createFailurePayload(request, [id], [text], provider);
  return addProviderDetails(provider, { ...payload, warnings: [...payload.warnings, text] }, [id]);
}

/**
 * Tries the providers in order until one returns all bars. Otherwise merges the partial replies.
 * Without any, returns the last empty reply, or a failure if no provider worked.
 */
export async function fetchAlongChain(chainRequest: ChainRequest): Promise<HistoricalBarsPayload> {
  const { request, chain, readHealth, hooks } = chainRequest;
  const chainIds = chain.map(({ id }) => id);
  const reasons: string[] = [];
  const partialReplies: ProviderReply[] = [];
  let emptyReply: ProviderReply | null = null;
  /** Once set, the remaining providers only fill these days. */
  let lostDates: string[] | null = null;

  for (const provider of chain) {
    const { label } = provider;
    const { available, runtimeError, missingCredentials, missingFiles } = readHealth(provider);
    if (!available) {
      const missing = [...missingCredentials, ...missingFiles].join(', ');
      reasons.push(`${label} unavailable: ${runtimeError ?? missing}`);
      continue;
    }
    const outcome = await requestBars(provider, chainRequest);
    if (outcome.kind === 'refused') return createRefusalPayload(request, chainIds, outcome);
    if (outcome.kind === 'complete' && !lostDates) {
      hooks.onProviderSuccess(provider);
      return addProviderDetails(provider, outcome.payload, chainIds);
    }
    if (outcome.kind === 'complete' || outcome.kind === 'partial') {
      const payload = lostDates ? keepDates(outcome.payload, lostDates) : outcome.payload;
      if (payload.data.length > 0) partialReplies.push({ provider, payload });
      lostDates ??= findLostDates(payload);
      continue;
    }
    reasons.push(`${label}: ${outcome.reason}`);
    if (outcome.kind === 'empty') emptyReply = { provider, payload: outcome.payload };
    else hooks.onProviderFailure(provider, outcome.reason);
  }

  const lastReply = partialReplies.at(-1) ?? emptyReply;
  if (!lastReply) return createFailurePayload(request, chainIds, reasons);
  hooks.onProviderSuccess(lastReply.provider);
  const [first, ...others] = partialReplies;
  return first
    ? mergeReplies([first, ...others], chainIds)
    : addProviderDetails(lastReply.provider, lastReply.payload, chainIds);
}
