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
import type { DirectionState } from '../desk/states';
import type { DirectionProviderChoice, StoredDirectionPrediction } from '../types';
import { readDirectionContext } from './direction-context';
import {
  formatTargetPercent,
  predictionKey,
  putPrediction,
  readTargetPercent,
} from './prediction-store';

type Failure = Omit<NonNullable<DirectionState['failure']>, 'choice'>;

const logger = createLogger('WatchList');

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
  const targetPercent = readTargetPercent(text) ?? 0.5;
  return providersOf(provider)
    .map((one) => ({ symbol, language, provider: one, horizonMinutes, targetPercent }))
    .map((kind) => predictions[predictionKey(kind)])
    .filter((prediction) => prediction !== undefined);
}

const choiceKey = (
  { provider, horizonMinutes, targetPercent }: DirectionState,
  symbol: string | null,
) => [symbol, provider, horizonMinutes, targetPercent].join();

/** Returns why the last request failed, if it was for exactly the current choices. */
export function findShownFailure(direction: DirectionState, symbol: string | null) {
  const { failure } = direction;
  return failure?.choice === choiceKey(direction, symbol) ? failure : null;
}

/** Starts tracking the prediction, unless the agent had too little data for one. */
function beginTracking(reply: DirectionPredictionReply): StoredDirectionPrediction {
  if (reply.verdict === 'insufficient_data') return reply;
  const { symbol, provider, horizonMinutes, targetPercent, generatedAt } = reply;
  const now = Date.now();
  const createdAt = toMilliseconds(generatedAt) ?? now;
  const expiresAt = createdAt + horizonMinutes * 60_000;
  const predictionId = [
    symbol.toUpperCase(),
    provider,
    `${horizonMinutes}m`,
    `${formatTargetPercent(targetPercent)}pct`,
    generatedAt.replace(/\D/g, '').slice(0, 14),
    Math.random().toString(36).slice(2, 8).padEnd(6, '0'),
  ].join('-');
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

const readText = (value: unknown) => (typeof value === 'string' && value.trim()) || null;

function describeFailure(reason: unknown, t: Translate): Failure {
  const fallback = t('aiDirection.error.generateFailed');
  const cause = requestErrorText(reason, fallback);
  if (cause.code && isTextKey(cause.code))
    return { message: fallback, httpStatus: null, details: translateCodedText(t, cause) };
  const { status = null, body } = reason instanceof ApiRequestError ? reason : {};
  const reply = readRecord(body);
  const replyDetails = readText(reply['details']);
  const message = reason instanceof Error ? readText(reason.message) : null;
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
  const { provider, horizonMinutes, targetPercent: text, loading } = direction.get();
  const context = readDirectionContext(desk);
  const symbol = list.get().selectedSymbol;
  if (!symbol || !context || loading) return;

  const choice = choiceKey(direction.get(), symbol);
  const targetPercent = readTargetPercent(text);
  if (targetPercent === null) {
    const message = t('aiDirection.error.invalidTarget');
    const details = t('aiDirection.error.invalidTargetHint');
    direction.set({ failure: { choice, message, httpStatus: 400, details } });
    return;
  }
  direction.set({ loading: true, failure: null });
  const parameters = { symbol, context, language, horizonMinutes, targetPercent } as const;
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
    putPrediction(
      desk,
      predictionKey({ ...parameters, provider: reply.provider }),
      beginTracking(reply),
    );
  }
  direction.set({ loading: false });
  if (reasons.length === 0) return;

  logger.error('Failed to generate AI direction prediction:', reasons[0]);
  const failure = describeFailure(reasons[0], t);
  if (replies.length > 0) {
    failure.message = t('aiDirection.error.partial');
    failure.details = ['One provider failed while the other succeeded.', failure.details]
      .filter(Boolean)
      .join('\n');
  }
  direction.set({ failure: { choice, ...failure } });
}
