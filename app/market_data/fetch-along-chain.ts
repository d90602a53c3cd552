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
  emptyAnswer,
  failureAnswer,
  isEmptyAnswer,
  isPartialAnswer,
  refuseRequest,
  saysNoData,
  signAnswer,
} from './historical-payloads';
import {
  findLostDates,
  keepDates,
  mergeAnswers,
  type ProviderAnswer,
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
  /** The provider works, but there are no such bars. */
  | { kind: 'empty'; payload: ProviderBarsPayload; reason: string }
  | { kind: 'refused'; error: string; code: string }
  /** Without a payload when the provider raised an error. */
  | { kind: 'failed'; payload?: ProviderBarsPayload; reason: string };

/** Failures that no other provider can avoid: each fetches its bars in Python. */
const finalCodes = [UNSUPPORTED_SYMBOL, PYTHON_MISSING];

async function ask(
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
    return saysNoData(reason)
      ? { kind: 'empty', payload: emptyAnswer(request, reason), reason }
      : { kind: 'failed', reason };
  }
  const [warning] = payload.warnings;
  if (!payload.success) {
    const reason = payload.error || warning || `${label} returned no usable historical data.`;
    const { code } = payload;
    if (code === UNSUPPORTED_SYMBOL) return { kind: 'refused', error: reason, code };
    return isEmptyAnswer(payload)
      ? { kind: 'empty', payload: { ...payload, success: true }, reason }
      : { kind: 'failed', payload, reason };
  }
  if (payload.data.length === 0) {
    const reason = warning || payload.error || `${label} returned no historical bars.`;
    return { kind: 'empty', payload, reason };
  }
  return { kind: isPartialAnswer(payload) ? 'partial' : 'complete', payload };
}

/** Asks one provider alone: what it answers stands, complete or not. */
export async function fetchFromProvider(
  provider: MarketDataProvider,
  chainRequest: ChainRequest,
): Promise<HistoricalBarsPayload> {
  const { request, readHealth, hooks } = chainRequest;
  const { id, label } = provider;
  const { available, runtimeError } = readHealth(provider);
  if (!available) {
    const reason = `${label} is unavailable${runtimeError ? `: ${runtimeError}` : '.'}`;
    return failureAnswer(request, [id], [reason], provider);
  }
  const outcome = await ask(provider, chainRequest);
  if (outcome.kind === 'refused') return refuseRequest(request, [id], outcome);
  if (outcome.kind !== 'failed') {
    hooks.onProviderSuccess(provider);
    return signAnswer(provider, outcome.payload, [id]);
  }
  const { payload, reason } = outcome;
  hooks.onProviderFailure(provider, reason);
  const text = `${label}: ${reason}`;
  if (!payload) return failureAnswer(request, [id], [text], provider);
  return signAnswer(provider, { ...payload, warnings: [...payload.warnings, text] }, [id]);
}

/**
 * Asks one provider after another until one has all bars. Otherwise the partial answers make one;
 * failing these, it is an answer too that there are no bars.
 */
export async function fetchAlongChain(chainRequest: ChainRequest): Promise<HistoricalBarsPayload> {
  const { request, chain, readHealth, hooks } = chainRequest;
  const chainIds = chain.map(({ id }) => id);
  const reasons: string[] = [];
  const partialAnswers: ProviderAnswer[] = [];
  let withoutBars: ProviderAnswer | null = null;
  /** Once set, all that the remaining providers are asked for. */
  let lostDates: string[] | null = null;

  for (const provider of chain) {
    const { label } = provider;
    const { available, runtimeError, missingCredentials, missingFiles } = readHealth(provider);
    if (!available) {
      const missing = [...missingCredentials, ...missingFiles].join(', ');
      reasons.push(`${label} unavailable: ${runtimeError ?? missing}`);
      continue;
    }
    const outcome = await ask(provider, chainRequest);
    if (outcome.kind === 'refused') return refuseRequest(request, chainIds, outcome);
    if (outcome.kind === 'complete' && !lostDates) {
      hooks.onProviderSuccess(provider);
      return signAnswer(provider, outcome.payload, chainIds);
    }
    if (outcome.kind === 'complete' || outcome.kind === 'partial') {
      const payload = lostDates ? keepDates(outcome.payload, lostDates) : outcome.payload;
      if (payload.data.length > 0) partialAnswers.push({ provider, payload });
      lostDates ??= findLostDates(payload);
      continue;
    }
    reasons.push(`${label}: ${outcome.reason}`);
    if (outcome.kind === 'empty') withoutBars = { provider, payload: outcome.payload };
    else hooks.onProviderFailure(provider, outcome.reason);
  }

  const lastAnswer = partialAnswers.at(-1) ?? withoutBars;
  if (!lastAnswer) return failureAnswer(request, chainIds, reasons);
  hooks.onProviderSuccess(lastAnswer.provider);
  const [first, ...others] = partialAnswers;
  return first
    ? mergeAnswers([first, ...others], chainIds)
    : signAnswer(lastAnswer.provider, lastAnswer.payload, chainIds);
}
