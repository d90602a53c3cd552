/**
 * Turns strategy matches into approvals and orders. All state that decides on an order lives here
 * and updates synchronously, not with the next render.
 */
import type { BrokerExecution } from '../../../shared/broker-records';
import { etDateOf } from '../../../shared/market-time';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { createLogger } from '../../foundation/logger';
import { buildStrategyOrder } from '../orders/build-order';
import { positionOf } from '../orders/position';
import type { PreLiveRiskLimits } from '../safety/risk-limits';
import { buildPreLiveSafetyReport, findBlockers } from '../safety/safety-report';
import { closedByOthers, findReplacedOrders } from './closing-orders';
import type { ExecutionApi } from './execution-api';
import { findFailedOrders } from './failed-orders';
import { findOpenApprovals } from './open-approvals';
import { COOLDOWN_MS, createOrderSender } from './order-sender';
import {
  evaluationOfDay,
  executionKeyOf,
  isSameEtDayRecord,
  makeRecord,
  orderIntentKey,
  pendingIntentKey,
  strategySymbolKey,
} from './records';

type Execution = StrategyExecutionRecord;

export interface ExecutionInputs {
  runs: readonly ClientStrategyEvaluation[];
  riskLimits: PreLiveRiskLimits | null;
  /** Today's fills at the broker. */
  fills: readonly BrokerExecution[];
}

export interface ExecutionView {
  /** What happened since the page was opened, newest first. */
  records: readonly Execution[];
  pendingManualRecords: readonly Execution[];
  /** Orders that failed, drew a warning or have no known outcome, also those of earlier visits. */
  failedRecords: readonly Execution[];
  liveTradesToday: number;
  /** Over all client strategies. */
  strategyDailyPnlToday: number;
  executionHistoryLoaded: boolean;
}

const MAX_RECORDS = 50;
const MAX_HISTORY = 2000;
const LOOK_EVERY_MS = 60_000;
const RETRY_AFTER_MS = 30_000;

const logger = createLogger('useClientStrategyExecution');

export function createExecutionDesk(api: ExecutionApi, now: () => number = Date.now) {
  const sender = createOrderSender(api, now);
  const listeners = new Set<() => void>();
  /** The last processed match, by strategy and symbol. */
  const lastTaken = new Map<string, string>();
  /** The evaluations that already have a record. */
  const recorded = new Set<string>();
  /** Why a strategy was last refused on a symbol. */
  const refusals = new Map<string, string>();
  const approved = new Set<Execution>();
  /** When an entry or exit was last rejected. Milliseconds since 1970. */
  const rejectedAt = new Map<string, number>();
  let records: readonly Execution[] = [];
  let pending: readonly Execution[] = [];
  let failed: readonly Execution[] = [];
  let inputs: ExecutionInputs = { runs: [], riskLimits: null, fills: [] };
  let history: 'loading' | 'failed' | 'loaded' = 'loading';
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
    recorded.add(evaluationOfDay(record));
    show(record);
    void api.log(record);
  }

  /** Records the final status of an approval or a match. */
  function settle(record: Execution): void {
    pending = pending.filter(({ id }) => id !== record.id);
    note(record);
  }

  /** The end of an attempt to send an order. Newer records never push a failure out of sight. */
  function settleAttempt(record: Execution): void {
    if (record.error) failed = [...failed.filter(({ id }) => id !== record.id), record];
    settle(record);
  }

  function hold(record: Execution): void {
    const isWaiting = pending.some((one) => pendingIntentKey(one) === pendingIntentKey(record));
    const isTwin = (one: Execution) => orderIntentKey(one) === orderIntentKey(record);
    if (isWaiting || [...pending, ...approved].some(isTwin)) return;
    // The last order may not show in the position yet: approved later, this one would double it.
    if (record.payload.intent !== 'exit' && sender.findRefusal(record)) return;
    // A strategy that matches at every price would ask again at once.
    if (now() - (rejectedAt.get(pendingIntentKey(record)) ?? -Infinity) < COOLDOWN_MS) return;
    pending = [record, ...pending];
    note(record);
  }

  function findRefusal(run: ClientStrategyEvaluation, record: Execution): string | null {
    const { context, strategy } = run;
    const { payload } = record;
    const isExit = payload.intent === 'exit';
    const report = buildPreLiveSafetyReport({
      strategy,
      context,
      run,
      riskLimits: inputs.riskLimits,
      riskRuntime: { ...makeView(), overlapCooldownSeconds: COOLDOWN_MS / 1000 },
      now: now(),
    });
    const titles = findBlockers(report, isExit).map(({ title }) => title);
    if (titles.length > 0) {
      return `Pre-Live Safety Center blocked LIVE submission: ${titles.join(', ')}`;
    }
    const openOrders = context.openOrders ?? [];
    if (isExit && !findReplacedOrders(payload, positionOf(context), openOrders)) {
      return `Order not sent. ${closedByOthers}`;
    }
    return findOverlap(record);
  }

  function findOverlap(record: Execution): string | null {
    const refusal = sender.findRefusal(record);
    return refusal && `Overlap Guard blocked strategy submission: ${refusal}.`;
  }

  /**
   * A strategy may match on every tick, so a refusal is logged once until its reason changes.
   * Otherwise the day's log would soon be too long to load.
   */
  function tellRefusal(record: Execution, error: string): void {
    const reason = `${etDateOf(now())} ${error.replace(/\b\d+s\b/, '')}`;
    if (refusals.get(strategySymbolKey(record)) === reason) return;
    refusals.set(strategySymbolKey(record), reason);
    settle({ ...record, status: 'error', error });
  }

  async function send(record: Execution, fallback: string, positionSeen?: number): Promise<void> {
    refusals.delete(strategySymbolKey(record));
    recorded.add(evaluationOfDay(record));
    const outcome = sender.send(record, fallback, positionSeen);
    publish();
    settleAttempt(await outcome);
  }

  function take(run: ClientStrategyEvaluation): void {
    const { strategy, context, report } = run;
    if (!report?.ok || !report.result.matched || !strategy.definition) return;
    const executionKey = executionKeyOf(run);
    const place = strategySymbolKey({ strategyId: strategy.id, symbol: context.symbol });
    if (lastTaken.get(place) === executionKey) return;
    lastTaken.set(place, executionKey);
    const order = buildStrategyOrder(run, executionKey);
    if (!order) return;
    const record = makeRecord(run, executionKey, order.intent);
    if (recorded.has(evaluationOfDay(record))) return;

    if (strategy.definition.executionMode !== 'live' || order.needsApproval) {
      hold(record);
      return;
    }
    const refusal = findRefusal(run, record);
    if (refusal) tellRefusal(record, refusal);
    else void send(record, 'Failed to submit live order.', positionOf(context));
  }

  function takeAll(): void {
    // The history must load first, or a reload could repeat an order.
    if (history !== 'loading') inputs.runs.forEach(take);
  }

  /** Restores the state of an earlier page load from the log. */
  function takeOver(entries: readonly StrategyExecutionLogEntry[]): void {
    const today = etDateOf(now());
    if (entries.length >= MAX_HISTORY && etDateOf(entries.at(-1)?.createdAt) === today) {
      throw new Error('The log of today is too long to be read whole.');
    }
    sender.takeOver(entries);
    for (const { strategyId, symbol, evaluationKey, createdAt } of entries) {
      if (!symbol || !evaluationKey || !createdAt) continue;
      recorded.add(evaluationOfDay({ strategyId, symbol, evaluationKey, createdAt }));
    }
    const known = new Set(pending.map(pendingIntentKey));
    const restored = findOpenApprovals(entries, now()).filter(
      (record) => !known.has(pendingIntentKey(record)),
    );
    pending = [...pending, ...restored];
    const isNew = ({ id }: Execution) => !records.some((record) => record.id === id);
    failed = [...findFailedOrders(entries, now()).filter(isNew), ...failed];
    records = [...restored, ...records].slice(0, MAX_RECORDS);
  }

  function expireOld(): void {
    for (const record of pending) {
      if (isSameEtDayRecord(record, now())) continue;
      const error = 'Manual strategy signal expired at the end of the trading session.';
      settle({ ...record, status: 'expired', error });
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
      let retry: ReturnType<typeof setTimeout> | undefined;
      let isOpen = true;
      async function loadHistory(): Promise<void> {
        try {
          takeOver(await api.loadHistory(MAX_HISTORY));
          history = 'loaded';
        } catch (error) {
          logger.warn('Failed to load execution history:', error);
          history = 'failed';
          if (isOpen) retry = setTimeout(() => void loadHistory(), RETRY_AFTER_MS);
        }
        if (isOpen) takeAll();
        publish();
      }
      if (history !== 'loaded') void loadHistory();
      const clock = setInterval(expireOld, LOOK_EVERY_MS);
      return () => {
        isOpen = false;
        clearTimeout(retry);
        clearInterval(clock);
      };
    },

    /** Processes new evaluations, risk limits and fills. */
    follow(changed: ExecutionInputs): void {
      const { fills } = inputs;
      inputs = changed;
      takeAll();
      if (changed.fills !== fills) publish();
    },

    approveRecord: async (id: string): Promise<void> => {
      expireOld();
      const record = pending.find((one) => one.id === id);
      if (!record) return;
      const refusal = findOverlap(record);
      if (refusal) {
        settleAttempt({ ...record, status: 'error', error: refusal });
        return;
      }
      pending = pending.filter((one) => one !== record);
      approved.add(record);
      show({ ...record, status: 'submitting' });
      await send(record, 'Failed to submit manual strategy order.');
      approved.delete(record);
    },

    rejectRecord: (id: string) => decide(id, 'rejected'),
    /** The user has sent the prepared order by hand. */
    consumePreparedRecord: (id: string) => decide(id, 'handled'),
  };
}
