/** Execution records, and the keys that identify them. */
import type { FailedOutcome } from '../../../shared/api';
import { codedText, joinSentences, type CodedText } from '../../../shared/coded-texts';
import { isOrderType } from '../../../shared/manual-orders';
import { etDateOf } from '../../../shared/market-time';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
  StrategyOrderIntent,
} from '../../../shared/strategy-executions';
import { rulesOf } from '../../../shared/strategy-rules';
import { canonicalSymbol } from '../../../shared/symbols';
import { toMilliseconds } from '../../../shared/value-readers';
import { positionOf } from '../orders/position';

/** Maximum difference between the page's clock and the time of its data. */
const CLOCK_TOLERANCE_MS = 60_000;

type OfStrategy = Pick<StrategyExecutionRecord, 'strategyId' | 'symbol'>;

export type StrategyOrderOwner = OfStrategy &
  Pick<StrategyExecutionRecord, 'strategyName' | 'payload'>;

export function strategySymbolKey({ strategyId, symbol }: OfStrategy): string {
  return `${strategyId}:${canonicalSymbol(symbol)}`;
}

/** Equal for duplicate orders. */
export function orderIntentKey({ payload, ...owner }: StrategyOrderOwner): string {
  const { side, orderType, quantity, limitPrice, stopPrice } = payload;
  const terms = [side, orderType, quantity, limitPrice ?? '', stopPrice ?? ''];
  return [strategySymbolKey(owner), ...terms].join(':');
}

/**
 * A strategy has at most one pending entry and one pending exit per symbol and account. An exit that
 * it asks for only once stands beside the others: "sell 50 at +3%, 30 more at +5%".
 */
export function pendingIntentKey({
  payload,
  account,
  asksOnce,
  id,
  ...owner
}: StrategyOrderOwner & Pick<StrategyExecutionRecord, 'id' | 'account' | 'asksOnce'>): string {
  const { broker, tradingMode, accountKey } = account ?? {};
  const place = [broker, tradingMode, accountKey];
  const own = asksOnce && payload.intent === 'exit' ? id : '';
  return [strategySymbolKey(owner), payload.intent || 'entry', ...place, own].join(':');
}

/** Identifies an evaluation per day: daily and weekly bars keep their key for longer. */
export function evaluationOfDay({
  evaluationKey,
  createdAt,
  ...owner
}: OfStrategy & Pick<StrategyExecutionRecord, 'evaluationKey' | 'createdAt'>): string {
  return [etDateOf(createdAt), strategySymbolKey(owner), evaluationKey].join('|');
}

/** Shared by all log lines of an execution. */
export function executionIdOf(entry: StrategyExecutionLogEntry): string {
  return entry.id ?? entry.executionKey ?? entry.serverReceivedAt;
}

/** Milliseconds since 1970. */
export function loggedAt({ serverReceivedAt, createdAt }: StrategyExecutionLogEntry): number {
  return toMilliseconds(serverReceivedAt) ?? toMilliseconds(createdAt) ?? 0;
}

/** Sorts log lines oldest first. Those of one execution share their `createdAt`. */
export function sortByLogTime(
  entries: readonly StrategyExecutionLogEntry[],
): StrategyExecutionLogEntry[] {
  return entries.toSorted((first, second) => loggedAt(first) - loggedAt(second));
}

/** Whether there is certainly no order at the broker. */
export function hasNoOrder(entry: Partial<StrategyExecutionLogEntry>): boolean {
  return entry.status === 'error' && readOutcome(entry) !== 'unknown';
}

/** Before outcomes were logged, an order that reached the broker may have been refused or not. */
export function readOutcome({
  status,
  outcome,
  isUnsent,
}: Partial<StrategyExecutionLogEntry>): FailedOutcome | undefined {
  if (status !== 'error') return undefined;
  return outcome ?? (isUnsent ? 'notSent' : 'unknown');
}

/**
 * Returns the ids of the orders that were sent, or may have been. Only a withdrawal undoes a
 * `submitting` line: another window may refuse what this one has sent.
 */
export function findSentIds(entries: readonly StrategyExecutionLogEntry[]): Set<string> {
  const ids = new Set<string>();
  for (const entry of sortByLogTime(entries)) {
    const { status, isWithdrawn } = entry;
    if (status === 'submitting' || status === 'live_submitted') ids.add(executionIdOf(entry));
    if (isWithdrawn) ids.delete(executionIdOf(entry));
  }
  return ids;
}

/** An approval is valid only on the day when the strategy matched. */
export function isSameEtDayRecord(
  { createdAt }: Pick<StrategyExecutionRecord, 'createdAt'>,
  now: number,
): boolean {
  const created = toMilliseconds(createdAt);
  return (
    created !== null && created <= now + CLOCK_TOLERANCE_MS && etDateOf(created) === etDateOf(now)
  );
}

/** Returns the fields that tell the user what went wrong. */
export function explain(
  reasons: readonly CodedText[],
): Pick<StrategyExecutionRecord, 'error' | 'reasons'> {
  return { error: joinSentences(reasons.map(({ text }) => text)) || null, reasons };
}

export function executionKeyOf({
  strategy,
  context,
  lastEvaluatedAt,
}: ClientStrategyEvaluation): string {
  return [strategy.id, context.symbol, lastEvaluatedAt ?? context.runtime.generatedAt].join(':');
}

export function makeRecord(
  { strategy, context, report, evaluationKey, lastEvaluatedAt }: ClientStrategyEvaluation,
  executionKey: string,
  payload: StrategyOrderIntent,
): StrategyExecutionRecord {
  return {
    id: executionKey,
    executionKey,
    evaluationKey,
    strategyId: strategy.id,
    strategyName: strategy.name || strategy.id,
    strategyRules: rulesOf(strategy),
    asksOnce: report?.asksOnce,
    symbol: context.symbol,
    createdAt: lastEvaluatedAt ?? context.runtime.generatedAt,
    account: context.accountName,
    position: {
      quantity: positionOf(context),
      averageCost: context.position?.averageCost ?? null,
    },
    status: 'pending_manual',
    summary: report?.result.summary ?? '',
    payload,
    response: null,
    error: null,
  };
}

/** Records of before `reasons` had only the sentence. */
const readOlderReasons = (error?: string | null) =>
  error === 'The order waits for the market to open, and fills at its price then.'
    ? [codedText('WAITS_FOR_OPEN')]
    : undefined;

/** Restores a record from a log line. Returns null if the line has no complete order. */
export function restoreRecord(entry: StrategyExecutionLogEntry): StrategyExecutionRecord | null {
  const { id, strategyId, symbol, createdAt, payload, status } = entry;
  if (!status || !id || !symbol || !createdAt || !payload) return null;
  const isOrder =
    typeof payload.symbol === 'string' &&
    ['buy', 'sell'].includes(payload.side) &&
    isOrderType(payload.orderType) &&
    Number.isFinite(payload.quantity) &&
    payload.quantity > 0;
  if (!isOrder) return null;
  return {
    id,
    executionKey: entry.executionKey ?? id,
    evaluationKey: entry.evaluationKey ?? id,
    strategyId,
    strategyName: entry.strategyName ?? strategyId,
    strategyRules: entry.strategyRules,
    asksOnce: entry.asksOnce,
    symbol,
    createdAt,
    account: entry.account ?? null,
    position: entry.position ?? null,
    status,
    summary: entry.summary ?? '',
    payload,
    response: null,
    error: entry.error ?? null,
    reasons: entry.reasons ?? readOlderReasons(entry.error),
    outcome: readOutcome(entry),
    isRetried: entry.isRetried,
  };
}
