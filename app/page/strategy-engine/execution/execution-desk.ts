/**
 * Turns strategy matches into approvals and orders. All state that decides on an order lives here
 * and updates synchronously, not with the next render.
 */
import { isSameAccount } from '../../../shared/account-names';
import { codedText } from '../../../shared/coded-texts';
import { AppError } from '../../../shared/errors';
import { etDateOf } from '../../../shared/market-time';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import {
  isCoolingDown,
  ORDER_COOLDOWN_MS,
  repeatsExit,
  waitsForOpen,
} from '../../../shared/strategy-order-rules';
import { createLogger } from '../../foundation/logger';
import { buildStrategyOrder, findUnclearExit } from '../orders/build-order';
import { isAccountKnown } from '../safety/broker-checks';
import type { ExecutionApi } from './execution-api';
import { createExitRetries, wasClosedSince } from './exit-retries';
import { addOutcome, findFailedOrders, isInFlight } from './failed-orders';
import { findOpenApprovals } from './open-approvals';
import { createOrderSender, type SendOutcome } from './order-sender';
import {
  evaluationOfDay,
  executionKeyOf,
  explain,
  isSameEtDayRecord,
  loggedAt,
  makeRecord,
  orderIntentKey,
  pendingIntentKey,
  strategySymbolKey,
} from './records';
import {
  createRefusalLog,
  findRefusal,
  lateEntry,
  tooLittleCash,
  unclearExit,
  type Refusal,
} from './refusals';
import type { ExecutionInputs, ExecutionView, PendingApproval } from './types';

type Execution = StrategyExecutionRecord;

/** The user has changed the strategy since, perhaps its quantity or stop-loss. */
const isOfOlderVersion = (earlier: Execution, later: Execution) =>
  (earlier.strategyVersion ?? 0) < (later.strategyVersion ?? 0);

const MAX_RECORDS = 50;
const MAX_HISTORY = 2000;
const EXPIRY_CHECK_MS = 60_000;
const READ_AGAIN_AFTER_MS = 30_000;

const logger = createLogger('useClientStrategyExecution');

export function createExecutionDesk(api: ExecutionApi, now: () => number = Date.now) {
  const sender = createOrderSender(api, now);
  const listeners = new Set<() => void>();
  /** The last processed match, by strategy and symbol. */
  const lastProcessed = new Map<string, string>();
  /** The last record of each evaluation. */
  const recorded = new Map<string, Pick<StrategyExecutionLogEntry, 'payload' | 'position'>>();
  const refusals = createRefusalLog(now);
  const exitRetries = createExitRetries((record) => void retryExit(record), now);
  const approved = new Set<Execution>();
  /** When an entry or exit was last rejected. Milliseconds since 1970. */
  const rejectedAt = new Map<string, number>();
  let records: readonly Execution[] = [];
  let pending: readonly PendingApproval[] = [];
  let failed: readonly Execution[] = [];
  /** Those of other windows and earlier page loads. */
  let othersFailed: readonly Execution[] = [];
  let inputs: ExecutionInputs = { runs: [], riskLimits: null, account: null, fills: null };
  let history: 'loading' | 'failed' | 'loaded' = 'loading';
  let isOpen = false;
  let nextReading: ReturnType<typeof setTimeout> | undefined;
  let view = makeView();

  function makeView(): ExecutionView {
    return {
      records,
      pendingManualRecords: pending,
      failedRecords: failed,
      liveTradesToday: sender.countToday(),
      strategyDailyPnlToday: sender.sumResultsToday(inputs.fills),
      executionHistoryLoaded: history === 'loaded',
    };
  }

  function publish(): void {
    const next = makeView();
    const names = Object.keys(next) as (keyof ExecutionView)[];
    if (names.every((name) => next[name] === view[name])) return;
    view = next;
    for (const listener of listeners) listener();
  }

  /** Replaces the record with the same id, or adds it as the newest. */
  function show(record: Execution): void {
    const isShown = records.some(({ id }) => id === record.id);
    records = isShown
      ? records.map((shown) => (shown.id === record.id ? record : shown))
      : [record, ...records].slice(0, MAX_RECORDS);
    publish();
  }

  function note(record: Execution): void {
    recorded.set(evaluationOfDay(record), record);
    show(record);
    void api.log(record);
  }

  /** Records the final status of an approval or a match. */
  function settle(record: Execution): void {
    pending = pending.filter(({ id }) => id !== record.id);
    note(record);
  }

  /**
   * Records the end of an attempt to send an order. Failures stay visible however many records
   * follow.
   */
  function settleAttempt(record: Execution): void {
    failed = addOutcome(failed, record);
    settle(record);
  }

  function requestApproval(record: Execution): void {
    // The account may have become known only on the next day.
    if (!isSameEtDayRecord(record, now())) return;
    const waiting = pending.filter((one) => pendingIntentKey(one) === pendingIntentKey(record));
    const outdated = waiting.filter((one) => isOfOlderVersion(one, record));
    const current = pending.filter((one) => !outdated.includes(one));
    const isDuplicate = (one: Execution) =>
      orderIntentKey(one) === orderIntentKey(record) && isSameAccount(one.account, record.account);
    if (waiting.length > outdated.length || [...current, ...approved].some(isDuplicate)) return;
    // The last order may not show in the position yet: approved later, this one would double it.
    if (record.payload.intent !== 'exit' && sender.findRefusal(record)) return;
    // A strategy that matches at every price would request it again immediately.
    if (isCoolingDown(rejectedAt.get(pendingIntentKey(record)) ?? -Infinity, now())) return;
    for (const one of outdated) {
      settle({ ...one, status: 'expired', ...explain([codedText('STRATEGY_CHANGED')]) });
    }
    pending = [record, ...pending];
    note(record);
  }

  function checkOrder(
    run: ClientStrategyEvaluation,
    record: Execution,
    { riskLimits, fills } = inputs,
  ): Refusal | null {
    const riskRuntime = {
      liveTradesToday: sender.countToday(record.id),
      strategyDailyPnlToday: sender.sumResultsToday(fills),
      executionHistoryLoaded: history === 'loaded',
      overlapCooldownSeconds: ORDER_COOLDOWN_MS / 1000,
    };
    return findRefusal(run, record, { riskLimits, riskRuntime, now: now() });
  }

  function findOverlap(record: Execution): Refusal | null {
    const refusal = sender.findRefusal(record);
    if (!refusal) return null;
    return { reason: codedText('OVERLAP_GUARD', { reason: [refusal] }), needsCard: false };
  }

  const refuse = (record: Execution, { reason }: Refusal): Execution => ({
    ...record,
    status: 'error',
    ...explain([reason]),
    isUnsent: true,
  });

  function reportRefusal(record: Execution, refusal: Refusal): void {
    const refused = refuse(record, refusal);
    if (!refusals.note(refused)) return;
    if (refusal.needsCard) settleAttempt(refused);
    else settle(refused);
  }

  /**
   * Checks again with the current log and fills: another window may have traded, or a stop-loss
   * filled.
   */
  async function recheck(run: ClientStrategyEvaluation, record: Execution): Promise<void> {
    const [entries, fills] = await Promise.all([api.loadHistory(MAX_HISTORY), api.readFills()]);
    sender.restoreHistory(entries);
    const isSent = entries.some(
      (entry) =>
        entry.status === 'submitting' &&
        strategySymbolKey({ symbol: '', ...entry }) === strategySymbolKey(record) &&
        isCoolingDown(loggedAt(entry), now()),
    );
    if (isSent) throw new AppError(codedText('ORDER_SENT_BEFORE'));
    const refusal = checkOrder(run, record, { ...inputs, fills });
    if (refusal) throw new AppError(refusal.reason);
  }

  /** Sends an order that needs no approval. */
  async function sendLive(record: Execution, recheckEntry?: () => Promise<void>): Promise<void> {
    const sending = sender.send(record, {
      fallback: 'Failed to submit live order.',
      recheck: recheckEntry,
    });
    publish();
    const outcome = await sending;
    const { status, payload, account } = outcome.record;
    // Nobody has read the order before it was sent.
    const isHeld = status === 'live_submitted' && waitsForOpen(payload, account?.broker, now());
    if (isHeld && !outcome.record.error) {
      Object.assign(outcome.record, explain([codedText('WAITS_FOR_OPEN')]));
    }
    if (record.payload.intent === 'exit') settleExit(record, outcome);
    else settleEntry(record, outcome);
    publish();
  }

  /** Shares that were bought since the position was closed need an exit of their own. */
  async function retryExit(record: Execution): Promise<void> {
    const isActive = isSameAccount(record.account, inputs.account);
    const fills = isActive ? await api.readFills().catch(() => []) : [];
    if (!wasClosedSince(record, fills)) return sendLive(record);
    const outcome = { ...record, ...explain([codedText('NO_POSITION_LEFT')]) };
    settleExit(record, { record: outcome, obstacle: 'noPosition' });
    publish();
  }

  /**
   * Another window has sent the order, and may be closed before its user has seen the outcome. So
   * this one takes that from the log, unless it has sent the order itself and lost the answer.
   */
  function followOther({ id }: Execution): void {
    records = records.filter((one) => one.id !== id || (one.status === 'error' && !one.isUnsent));
    readLogAfter(READ_AGAIN_AFTER_MS);
  }

  function settleEntry(record: Execution, { record: outcome, obstacle }: SendOutcome): void {
    if (obstacle === 'sentBefore') {
      followOther(record);
      return;
    }
    // Whoever stopped the strategy expects no entries.
    if (obstacle === 'notActive') {
      if (refusals.note(outcome)) settle(outcome);
      return;
    }
    refusals.forget(record);
    settleAttempt(outcome);
  }

  function settleExit(
    record: Execution,
    { record: outcome, obstacle, canRetry }: SendOutcome,
  ): void {
    // Another order closes these shares, or has closed them. It is reported itself.
    if (obstacle && ['sentBefore', 'alreadyExiting', 'noPosition'].includes(obstacle)) {
      exitRetries.cancel(record);
      if (obstacle === 'sentBefore') followOther(record);
      // Or the next page load would go on trying.
      else if (failed.some(({ id, isRetried }) => id === record.id && isRetried))
        settle({ ...outcome, status: 'expired' });
      // Unless this page has asked for it and lost the answer.
      failed = failed.filter(({ id, isUnsent }) => id !== record.id || !isUnsent);
      return;
    }
    const isRetried = canRetry === true && exitRetries.schedule(record);
    if (!isRetried) exitRetries.cancel(record);
    const shown = { ...outcome, isRetried };
    const card = failed.find(({ id }) => id === record.id);
    const hasGivenUp = card?.isRetried === true && !isRetried;
    if (!outcome.isUnsent) refusals.forget(record);
    // A repeated exit fails for the same reason again and again.
    const isKnown = outcome.isUnsent && !refusals.note(outcome);
    if (!isKnown || hasGivenUp || outcome.isWithdrawn) settleAttempt(shown);
  }

  function processMatch(run: ClientStrategyEvaluation): void {
    const { strategy, context, report } = run;
    if (!report?.ok || !report.result.matched || !strategy.definition) return;
    const executionKey = executionKeyOf(run);
    const place = strategySymbolKey({ strategyId: strategy.id, symbol: context.symbol });
    if (lastProcessed.get(place) === executionKey) return;
    const described = buildStrategyOrder(run, executionKey, inputs.account?.broker);
    const order = described && described.intent.quantity > 0 ? described : null;
    const isLive = strategy.definition.executionMode === 'live' && !order?.needsApproval;
    // An approval waits until the account is known: what it holds, and where the order would go.
    if (!isLive && !(inputs.account && isAccountKnown(context))) return;
    lastProcessed.set(place, executionKey);
    if (!order) {
      const exit = isLive && findUnclearExit(run);
      if (exit) {
        reportRefusal(makeRecord(run, executionKey, exit, inputs.account), unclearExit);
      } else if (isLive && described) {
        // Its card shows the order for one share.
        const intent = { ...described.intent, quantity: 1 };
        const refusal = tooLittleCash(intent, strategy.definition);
        reportRefusal(makeRecord(run, executionKey, intent, inputs.account), refusal);
      }
      return;
    }
    const record = makeRecord(run, executionKey, order.intent, inputs.account);
    const earlier = recorded.get(evaluationOfDay(record));
    if (report.isLate && record.payload.intent !== 'exit') {
      if (!earlier) reportRefusal(record, lateEntry);
      return;
    }
    if (!isLive) {
      if (!earlier) requestApproval(record);
      return;
    }
    const isExit = record.payload.intent === 'exit';
    const isClosing = isExit && sender.isExitUnderway(record);
    if (earlier) {
      if (!isExit || isClosing || repeatsExit(earlier, record)) return;
      reportRefusal(record, {
        reason: codedText('SIGNAL_USED'),
        needsCard: true,
      });
      return;
    }
    const refusal = checkOrder(run, record);
    const overlap = refusal ? null : findOverlap(record);
    if (refusal || (overlap && !isExit)) {
      if (!isClosing) reportRefusal(record, (refusal ?? overlap)!);
      return;
    }
    if (isClosing) return;
    recorded.set(evaluationOfDay(record), record);
    if (!overlap) {
      void sendLive(record, () => recheck(run, record));
      return;
    }
    // The strategy may ask for its exit only once, so it is sent when the wait is over.
    exitRetries.cancel(record);
    settleExit(record, { record: refuse(record, overlap), canRetry: true });
  }

  function processMatches(): void {
    // The history must load first, or a reload could repeat an order.
    if (history !== 'loading') inputs.runs.forEach(processMatch);
  }

  /** Goes on with an exit that an earlier page load was still trying to send. */
  function resumeRetries(record: Execution): Execution {
    if (!record.isRetried) return record;
    const exit = { ...record, error: null, isUnsent: undefined, isRetried: undefined };
    return { ...record, isRetried: exitRetries.schedule(exit) };
  }

  /** Restores the state of an earlier page load from the log. */
  function restoreHistory(entries: readonly StrategyExecutionLogEntry[]): void {
    const today = etDateOf(now());
    if (entries.length >= MAX_HISTORY && etDateOf(entries.at(-1)?.createdAt) === today) {
      throw new Error('The log of today is too long to be read whole.');
    }
    sender.restoreHistory(entries);
    for (const entry of entries.toReversed()) {
      const { strategyId, symbol, evaluationKey, createdAt } = entry;
      if (!symbol || !evaluationKey || !createdAt) continue;
      recorded.set(evaluationOfDay({ strategyId, symbol, evaluationKey, createdAt }), entry);
    }
    // This page's own records are newer than the log, which is read several times.
    const isOther = ({ id }: Execution) => !records.some((record) => record.id === id);
    const known = new Set(pending.map(pendingIntentKey));
    const restored = findOpenApprovals(entries, now()).filter(
      (record) => isOther(record) && !known.has(pendingIntentKey(record)),
    );
    pending = [...pending, ...restored];
    const failures = findFailedOrders(entries, now()).filter(isOther).map(resumeRetries);
    failed = failed.filter((one) => !othersFailed.includes(one)).reduce(addOutcome, failures);
    othersFailed = failures;
    records = [...restored, ...records].slice(0, MAX_RECORDS);
  }

  async function readLog(): Promise<void> {
    try {
      const entries = await api.loadHistory(MAX_HISTORY);
      restoreHistory(entries);
      history = 'loaded';
      if (entries.some((entry) => isInFlight(entry, now()))) readLogAfter(ORDER_COOLDOWN_MS);
    } catch (error) {
      logger.warn('Failed to load execution history:', error);
      history = 'failed';
      readLogAfter(READ_AGAIN_AFTER_MS);
    }
    if (isOpen) processMatches();
    publish();
  }

  function readLogAfter(delayMs: number): void {
    clearTimeout(nextReading);
    if (isOpen) nextReading = setTimeout(() => void readLog(), delayMs);
  }

  function expireOld(): void {
    for (const record of pending) {
      if (isSameEtDayRecord(record, now())) continue;
      settle({ ...record, status: 'expired', ...explain([codedText('APPROVAL_EXPIRED')]) });
    }
    publish();
  }

  function decide(id: string, status: 'rejected' | 'handled'): void {
    const record = pending.find((one) => one.id === id);
    if (!record) return;
    if (status === 'rejected') rejectedAt.set(pendingIntentKey(record), now());
    settle({ ...record, status });
  }

  return {
    getView: () => view,

    subscribe: (listener: () => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    /** Loads the log and starts the expiry timer. Returns the stop function. */
    open(): () => void {
      isOpen = true;
      if (history !== 'loaded') void readLog();
      const clock = setInterval(expireOld, EXPIRY_CHECK_MS);
      return () => {
        isOpen = false;
        clearTimeout(nextReading);
        clearInterval(clock);
        exitRetries.stop();
      };
    },

    /** Processes new evaluations, risk limits and fills. */
    update(changed: ExecutionInputs): void {
      const { fills } = inputs;
      inputs = changed;
      processMatches();
      if (changed.fills !== fills) publish();
    },

    approveRecord: async (id: string): Promise<void> => {
      expireOld();
      const approval = pending.find((one) => one.id === id);
      if (!approval) return;
      const record = { ...approval, isForOtherAccount: undefined };
      const refusal = findOverlap(record);
      if (refusal) {
        settleAttempt(refuse(record, refusal));
        return;
      }
      pending = pending.filter((one) => one !== approval);
      approved.add(record);
      show({ ...record, status: 'submitting' });
      const { record: outcome, obstacle } = await sender.send(record, {
        fallback: 'Failed to submit manual strategy order.',
      });
      approved.delete(record);
      if (obstacle === 'otherAccount') {
        sender.release(record);
        const waiting = { ...record, isForOtherAccount: true };
        pending = [waiting, ...pending];
        show(waiting);
      } else if (obstacle === 'sentBefore') {
        followOther(record);
        publish();
      } else {
        refusals.forget(record);
        settleAttempt(outcome);
      }
    },

    rejectRecord: (id: string) => decide(id, 'rejected'),
    /** Call this when the user has sent the prepared order manually. */
    consumePreparedRecord: (id: string) => decide(id, 'handled'),
  };
}
