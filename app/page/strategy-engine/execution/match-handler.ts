import { codedText } from '../../../shared/coded-texts';
import { AppError } from '../../../shared/errors';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import {
  isCoolingDown,
  ORDER_COOLDOWN_MS,
  repeatsExit,
} from '../../../shared/strategy-order-rules';
import { buildStrategyOrder } from '../orders/build-order';
import { describePassedStop } from '../orders/passed-stop';
import { currentPriceOf } from '../orders/position';
import { findRefusedOrder } from '../orders/refused-order';
import { isAccountKnown } from '../safety/broker-checks';
import type { Approvals } from './approvals';
import type { createEntryCancels } from './entry-cancels';
import type { DeskRecords } from './desk-records';
import type { ExecutionApi } from './execution-api';
import type { LiveOrders } from './live-orders';
import { MAX_HISTORY } from './log-reader';
import type { OrderSender } from './order-sender';
import { executionKeyOf, loggedAt, makeRecord, strategySymbolKey } from './records';
import {
  findOverlap,
  findRefusal,
  lateEntry,
  refuse,
  signalUsed,
  type Refusal,
  type RefusalLog,
} from './refusals';
import type { ExecutionInputs } from './types';

type Execution = StrategyExecutionRecord;

interface MatchHandlerOptions {
  api: Pick<ExecutionApi, 'loadHistory' | 'readFills'>;
  entryCancels: ReturnType<typeof createEntryCancels>;
  records: DeskRecords;
  sender: OrderSender;
  refusals: RefusalLog;
  liveOrders: LiveOrders;
  approvals: Approvals;
  getInputs: () => ExecutionInputs;
  isLogLoaded: () => boolean;
  now: () => number;
}

/** Returns the function that turns a match into an order, an approval or a refusal, each once. */
export function createMatchHandler({
  api,
  entryCancels,
  records,
  sender,
  refusals,
  liveOrders,
  approvals,
  getInputs,
  isLogLoaded,
  now,
}: MatchHandlerOptions): (run: ClientStrategyEvaluation) => void {
  /** The last processed match, by strategy and symbol. */
  const lastProcessed = new Map<string, string>();

  function checkOrder(
    run: ClientStrategyEvaluation,
    record: Execution,
    fills = getInputs().fills,
  ): Refusal | null {
    const riskRuntime = {
      liveTradesToday: sender.countToday(record.id),
      strategyDailyPnlToday: sender.sumResultsToday(fills),
      executionHistoryLoaded: isLogLoaded(),
      overlapCooldownSeconds: ORDER_COOLDOWN_MS / 1000,
    };
    const { riskLimits } = getInputs();
    const refusal = findRefusal(run, record, { riskLimits, riskRuntime, now: now() });
    const passedStop = describePassedStop(record.payload, currentPriceOf(run.context));
    return refusal ?? (passedStop && { reason: passedStop, needsCard: true });
  }

  /**
   * Checks again with the current log and fills: another window may have traded, or a stop-loss
   * filled.
   */
  async function recheck(run: ClientStrategyEvaluation, record: Execution): Promise<void> {
    const [entries, fills] = await Promise.all([
      api.loadHistory(MAX_HISTORY),
      api.readFills(record.account),
    ]);
    sender.restoreHistory(entries);
    const isSent = entries.some(
      (entry) =>
        entry.status === 'submitting' &&
        strategySymbolKey({ symbol: '', ...entry }) === strategySymbolKey(record) &&
        isCoolingDown(loggedAt(entry), now()),
    );
    if (isSent) throw new AppError(codedText('ORDER_SENT_BEFORE'));
    const refusal = checkOrder(run, record, fills);
    if (refusal) throw new AppError(refusal.reason);
  }

  function reportRefusal(record: Execution, refusal: Refusal): void {
    const refused = refuse(record, refusal);
    if (!refusals.note(refused)) return;
    if (refusal.needsCard) records.settleAttempt(refused);
    else records.settle(refused);
  }

  /** Sends the order unless something forbids it. */
  function handleLive(run: ClientStrategyEvaluation, record: Execution): void {
    const isExit = record.payload.intent === 'exit';
    const isClosing = isExit && sender.isExitUnderway(record);
    const earlier = records.findEarlier(record);
    if (earlier) {
      if (isExit && !isClosing && !repeatsExit(earlier, record)) reportRefusal(record, signalUsed);
      return;
    }
    const refusal = checkOrder(run, record);
    const overlap = refusal ? null : findOverlap(sender, record);
    if (refusal || (overlap && !isExit)) {
      if (!isClosing) reportRefusal(record, (refusal ?? overlap)!);
      return;
    }
    if (isClosing) return;
    records.claimEvaluation(record);
    if (overlap) liveOrders.sendExitLater(record, overlap);
    else void liveOrders.send(record, () => recheck(run, record));
  }

  return function handleMatch(run: ClientStrategyEvaluation): void {
    const { strategy, context, report } = run;
    if (!report?.ok || !report.result.matched || !strategy.definition) return;
    const executionKey = executionKeyOf(run);
    const place = strategySymbolKey({ strategyId: strategy.id, symbol: context.symbol });
    if (lastProcessed.get(place) === executionKey) return;
    const described = buildStrategyOrder(run, executionKey);
    const order = described && described.intent.quantity > 0 ? described : null;
    const isLive = strategy.definition.executionMode === 'live' && !order?.needsApproval;
    // An approval waits until the account is known: what it holds, and where the order would go.
    if (!isLive && !(context.accountName && isAccountKnown(context))) return;
    lastProcessed.set(place, executionKey);
    entryCancels.cancel(run);
    const refused = findRefusedOrder(run, described?.intent);
    if (refused && (refused.intent.intent === 'exit' || !run.isExitOnly)) {
      const key = order ? `${executionKey}:${refused.intent.symbol}` : executionKey;
      reportRefusal(makeRecord(run, key, refused.intent), { ...refused, needsCard: true });
    }
    if (!order) return;
    const record = makeRecord(run, executionKey, order.intent);
    if (report.isLate && record.payload.intent !== 'exit') {
      if (!records.findEarlier(record)) reportRefusal(record, lateEntry);
    } else if (isLive) {
      handleLive(run, record);
    } else if (!records.findEarlier(record)) {
      approvals.request(record);
    }
  };
}
