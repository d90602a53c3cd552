/**
 * Turns strategy matches into approvals and orders. All state that decides on an order lives in the
 * parts of this desk, and updates synchronously, not with the next render.
 */
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { createStore } from '../../foundation/store';
import { haveSameItems } from '../plain-data';
import { createApprovals } from './approvals';
import { listRecords } from './desk-view';
import type { ExecutionApi } from './execution-api';
import { createJournal } from './journal';
import { createLiveOrders } from './live-orders';
import { createLogReader } from './log-reader';
import { createMatchHandler } from './match-handler';
import { createOrderSender } from './order-sender';
import { executionKeyOf, strategySymbolKey } from './records';
import { summarizeToday } from './trades-today';
import type { ExecutionInputs, ExecutionView } from './types';

const EXPIRY_CHECK_MS = 60_000;

/** Whether a value of the view is the same, or a list of the same records. */
const isSame = (first: unknown, second: unknown): boolean =>
  first === second ||
  (Array.isArray(first) && Array.isArray(second) && haveSameItems(first, second));

export function createExecutionDesk(api: ExecutionApi, now: () => number = Date.now) {
  let inputs: ExecutionInputs = { runs: [], riskLimits: null, fills: null };

  const journal = createJournal({ api, now, onChange: publish });
  const log = createLogReader({ api, now, restore, onRead });
  const sendOrder = createOrderSender({ api, journal, log, now });
  const findRun = (record: StrategyExecutionRecord) =>
    inputs.runs.find(
      ({ strategy: { id: strategyId }, context: { symbol } }) =>
        strategySymbolKey({ strategyId, symbol }) === strategySymbolKey(record),
    );
  const shared = { api, journal, sendOrder, log, getInputs: () => inputs, findRun, now };
  const liveOrders = createLiveOrders({
    ...shared,
    askUser: (record) => approvals.request(record),
  });
  const approvals = createApprovals({
    ...shared,
    listPending: () => view.get().pendingManualRecords,
  });
  const handleRun = createMatchHandler({ ...shared, liveOrders, approvals });
  const view = createStore(makeView());

  function makeView(): ExecutionView {
    const executions = journal.list();
    const account = inputs.runs[0]?.context.accountName ?? null;
    return {
      ...listRecords(executions, now()),
      ...summarizeToday(executions, inputs.fills, { account, now: now() }),
      executionHistoryLoaded: log.isLoaded(),
    };
  }

  function publish(): void {
    const known = view.get();
    const changed = Object.entries(makeView()).filter(
      ([name, value]) => !isSame(value, known[name as keyof ExecutionView]),
    );
    view.set(Object.fromEntries(changed));
  }

  /**
   * The log must load first, or a reload could repeat an order. Meanwhile, a strategy may run again.
   */
  const waitingRuns = new Map<string, ClientStrategyEvaluation>();

  function handleRuns(): void {
    // The exit of a new position would take the card of an old one for its own.
    approvals.expireOutdated();
    for (const run of inputs.runs) if (run.report) waitingRuns.set(executionKeyOf(run), run);
    if (log.isLoading()) return;
    waitingRuns.forEach(handleRun);
    waitingRuns.clear();
  }

  /** Restores the state of earlier page loads. */
  function restore(entries: readonly StrategyExecutionLogEntry[]): void {
    journal.restore(entries, (record) => liveOrders.resumeRetries(record));
  }

  function onRead(): void {
    handleRuns();
    publish();
  }

  function expireOutdated(): void {
    approvals.expireOutdated();
    publish();
  }

  return {
    getView: view.get,
    subscribe: view.subscribe,

    /** Loads the log and starts the expiry timer. Returns the stop function. */
    open(): () => void {
      log.open();
      const clock = setInterval(expireOutdated, EXPIRY_CHECK_MS);
      return () => {
        log.close();
        clearInterval(clock);
        liveOrders.stop();
      };
    },

    /** Processes new evaluations, risk limits and fills. */
    update(changed: ExecutionInputs): void {
      const { fills } = inputs;
      inputs = changed;
      handleRuns();
      if (changed.fills !== fills) publish();
    },

    /** Returns the account in which the strategy last wanted to open a position, as far as the log tells. */
    findLastAccount: (strategyId: string) =>
      journal
        .list()
        .findLast(
          ({ record }) =>
            record.strategyId === strategyId && record.account && record.payload.intent !== 'exit',
        )?.record.account,

    approveRecord: (id: string) => approvals.approve(id),
    rejectRecord: (id: string) => approvals.decide(id, 'rejected'),
    /** Call this when the user has sent the prepared order manually. */
    consumePreparedRecord: (id: string) => approvals.decide(id, 'handled'),
  };
}
