/*
 * Asks the chosen agents for direction predictions and keeps both the predictions and the state of
 * each request in the desk's direction store. A request moves from loading to idle or to a failure
 * under a key made of the choices at its start, so results land correctly even if the user
 * switches symbol meanwhile. Successful replies are stored under their own key, most with a
 * pending resolution that lets them be resolved by price later. The finders rebuild those keys
 * from the current choices, so changing a choice hides an entry without deleting it.
 */
import type {
  DirectionPredictionReply,
  DirectionPredictionRequest,
  DirectionProvider,
} from '../../../shared/direction-predictions';
import { formatEtTimestamp } from '../../../shared/market-time';
import { readRecord, toMilliseconds } from '../../../shared/value-readers';
import { ApiRequestError, requestErrorText, tradingApi } from '../../foundation/api';
import { saveAiAuthoringProvider } from '../../foundation/agents';
import {
  isTextKey,
  translateCodedText,
  type Language,
  type Translate,
} from '../../foundation/i18n';
import { createLogger } from '../../foundation/logger';
import type { Desk } from '../desk/desk';
import type { DirectionRequestState, DirectionState } from '../desk/states';
import type { DirectionProviderChoice, StoredDirectionPrediction } from '../types';
import { readDirectionContext } from './direction-context';
import {
  formatTargetPercent,
  predictionKey,
  putPrediction,
  readTargetPercent,
} from './prediction-store';

/**
 * Used both for unknown keys and after a success, so lookups keep returning the same object.
 */
const idle: DirectionRequestState = { loading: false, failure: null };

const logger = createLogger('WatchList');

/**
 * The order matters: it sets the order of the shown predictions and decides which failure is
 * reported first.
 */
const providersOf = (choice: DirectionProviderChoice): readonly DirectionProvider[] =>
  choice === 'both' ? ['codex', 'claude'] : [choice];

/** A single agent also becomes the default of other panels. */
export function choosePredictionProvider(
  { direction }: Desk,
  provider: DirectionProviderChoice,
): void {
  direction.set({ provider });
  if (provider !== 'both') saveAiAuthoringProvider(provider);
}

/** Returns the latest predictions for exactly the current choices, one per agent. */
export function findShownPredictions(
  { predictions, provider, horizonMinutes, targetPercent: text }: DirectionState,
  symbol: string | null,
  language: Language,
): StoredDirectionPrediction[] {
  if (!symbol) return [];
  // Text that is no valid target falls back to 0.5, so predictions for 0.5 show while the field is
  // empty or half typed.
  const targetPercent = readTargetPercent(text) ?? 0.5;
  return providersOf(provider)
    .map((one) => ({ symbol, language, provider: one, horizonMinutes, targetPercent }))
    .map((kind) => predictions[predictionKey(kind)])
    .filter((prediction) => prediction !== undefined);
}

/**
 * Uses the target as typed, unlike `predictionKey`: "0.5" and "0.50" are separate requests but
 * share one stored prediction. This also gives an invalid text such as "abc" a key, under which
 * its failure can be shown.
 */
const requestKey = (
  { provider, horizonMinutes, targetPercent }: DirectionState,
  symbol: string | null,
) => [symbol, provider, horizonMinutes, targetPercent].join();

/** Returns the state of the last request for exactly the current choices. */
export const findShownRequest = (direction: DirectionState, symbol: string | null) =>
  direction.requests[requestKey(direction, symbol)] ?? idle;

/** Once the user has seen its failure. */
export function dropRequest({ direction }: Desk, seen: DirectionRequestState): void {
  // Compares by identity, so a newer request that has replaced the seen one under the same key
  // survives.
  direction.set(({ requests }) => ({
    requests: Object.fromEntries(Object.entries(requests).filter(([, one]) => one !== seen)),
  }));
}

/** Starts tracking the prediction, unless the agent had too little data for one. */
function beginTracking(reply: DirectionPredictionReply): StoredDirectionPrediction {
  // Left without a `realtimeResolution`, which keeps it out of tracking.
  if (reply.verdict === 'insufficient_data') return reply;
  const { symbol, provider, horizonMinutes, targetPercent, generatedAt } = reply;
  const now = Date.now();
  // The horizon counts from the time in the reply, not from its arrival; the local clock serves
  // only if that time can't be read. With 5 minutes, the expiry is 300,000 ms later.
  const createdAt = toMilliseconds(generatedAt) ?? now;
  const expiresAt = createdAt + horizonMinutes * 60_000;
  // For example SPY-codex-5m-0.5pct-20260302150020- and six random characters. The random part
  // tells apart repeated predictions of the same second, and padding keeps its length when the
  // random text is short.
  const predictionId = [
    symbol.toUpperCase(),
    provider,
    `${horizonMinutes}m`,
    `${formatTargetPercent(targetPercent)}pct`,
    generatedAt.replace(/\D/g, '').slice(0, 14),
    Math.random().toString(36).slice(2, 8).padEnd(6, '0'),
  ].join('-');
  // The seconds are rounded up, so 299.4 left gives 300, and a reply that arrives after its expiry
  // gives 0.
  return {
    ...reply,
    realtimeResolution: {
      status: 'pending',
      predictionId,
      createdAt: new Date(createdAt).toISOString(),
      expiresAt: new Date(expiresAt).toISOString(),
      expiresAtEt: formatEtTimestamp(expiresAt),
      secondsRemaining: Math.max(0, Math.ceil((expiresAt - now) / 1000)),
    },
  };
}

/**
 * Blank text counts as missing, and other text comes back trimmed.
 */
const readText = (value: unknown) => (typeof value === 'string' && value.trim()) || null;

function describeFailure(reason: unknown, t: Translate) {
  const fallback = t('aiDirection.error.generateFailed');
  const cause = requestErrorText(reason, fallback);
  // A known code has a translated explanation, which replaces the raw status and message.
  if (cause.code && isTextKey(cause.code))
    return { message: fallback, httpStatus: null, details: translateCodedText(t, cause) };
  const { status = null, body } = reason instanceof ApiRequestError ? reason : {};
  const reply = readRecord(body);
  const replyDetails = readText(reply['details']);
  const message = reason instanceof Error ? readText(reason.message) : null;
  // The details sent by the server win over the client's message. Parts that are missing become
  // false or null and are filtered out below, so the result is null if nothing is left.
  const lines = [
    status !== null && `HTTP ${status}`,
    replyDetails ? `details: ${replyDetails}` : message && `client: ${message}`,
  ];
  return {
    message: readText(reply['error']) ?? fallback,
    httpStatus: status,
    details: lines.filter(Boolean).join('\n') || null,
  };
}

/**
 * Requests predictions from all chosen agents at once and stores them. Never rejects: a failure
 * goes into the state.
 */
export async function requestDirectionPredictions(
  desk: Desk,
  language: Language,
  t: Translate,
): Promise<void> {
  const { direction, list } = desk;
  // The choices are read once, before any await, so later changes don't affect a running request.
  const { provider, horizonMinutes, targetPercent: text } = direction.get();
  const context = readDirectionContext(desk);
  const symbol = list.get().selectedSymbol;
  // Only an identical request blocks a new one; requests with other choices may run side by side.
  if (!symbol || !context || findShownRequest(direction.get(), symbol).loading) return;

  // Fixed here, because the selection can change before the replies arrive.
  const key = requestKey(direction.get(), symbol);
  const update = (request: DirectionRequestState) =>
    direction.set(({ requests }) => ({ requests: { ...requests, [key]: request } }));
  const targetPercent = readTargetPercent(text);
  if (targetPercent === null) {
    const message = t('aiDirection.error.invalidTarget');
    const details = t('aiDirection.error.invalidTargetHint');
    return update({ loading: false, failure: { message, httpStatus: 400, details } });
  }
  // Must come before the first await, or a second click could start the same request again.
  update({ loading: true, failure: null });
  const parameters = { symbol, context, language, horizonMinutes, targetPercent } as const;
  // Waits for every agent and keeps the replies of those that succeeded when another fails.
  const outcomes = await Promise.allSettled(
    providersOf(provider).map((one) => {
      const request: DirectionPredictionRequest = {
        ...parameters,
        provider: one,
        contextMode: 'bars_only_ohlcv',
        customText: '',
      };
      return tradingApi.generateAiDirectionPrediction(request);
    }),
  );
  const replies = outcomes.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : []));
  const reasons = outcomes.flatMap((one) =>
    one.status === 'rejected' ? [one.reason as unknown] : [],
  );
  for (const reply of replies) {
    // The key takes symbol, horizon and target from the request, not the reply, so that
    // `findShownPredictions` builds the same one.
    putPrediction(
      desk,
      predictionKey({ ...parameters, provider: reply.provider }),
      beginTracking(reply),
    );
  }
  if (reasons.length === 0) return update(idle);

  logger.error('Failed to generate AI direction prediction:', reasons[0]);
  // If both agents fail, only the first failure in provider order is shown.
  const failure = describeFailure(reasons[0], t);
  if (replies.length > 0) {
    failure.message = t('aiDirection.error.partial');
    failure.details = ['One provider failed while the other succeeded.', failure.details]
      .filter(Boolean)
      .join('\n');
  }
  update({ loading: false, failure });
}
