import { codedText } from '../../../shared/coded-texts';
import { AppError } from '../../../shared/errors';
import { wholePosition } from '../../../shared/exit-cover';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { closesSameSide, letsPass } from '../../../shared/strategy-order-rules';
import { sleep } from '../../foundation/sleep';
import { asksToEnter } from '../orders/action-order';
import { buildStrategyOrder } from '../orders/build-order';
import { MAX_ENTRY_DELAY_MS } from '../price-age';
import { OtherAccountError } from '../strategy-account';
import type { Approvals } from './approvals';
import { createEntryCancels } from './entry-cancels';
import { RETRY_MS } from './exit-retries';
import type { LiveOrders } from './live-orders';
import { findOverlap, isAtLimit, isAlreadyExiting } from './overlap-guard';
import { executionKeyOf, makeRecord, strategySymbolKey } from './records';
import { findRefusal, reportRefusal, type Refusal } from './refusals';
import type { DeskParts } from './types';

type Execution = StrategyExecutionRecord;

interface MatchHandlerOptions extends DeskParts {
  liveOrders: LiveOrders;
  approvals: Approvals;
}

/** Returns the function that turns the match of a run into an order, an approval or a refusal, each once. */
export function createMatchHandler({
  liveOrders,
  approvals,
  ...parts
}: MatchHandlerOptions): (run: ClientStrategyEvaluation) => void {
  const { api, journal, now } = parts;
  const cancelEntries = createEntryCancels({ api, journal, now });
  /** The last processed run, by strategy and symbol. */
  const lastProcessed = new Map<string, string>();

  /**
   * The broker may be out of reach for a moment. If it is for longer, the strategy runs again once the
   * account can be read.
   */
  async function readFills({ undoRun }: ClientStrategyEvaluation, account: Execution['account']) {
    const until = now() + MAX_ENTRY_DELAY_MS;
    for (;;) {
      try {
        return await api.readFills(account);
      } catch (error) {
        if (error instanceof OtherAccountError) throw error;
        if (now() + RETRY_MS > until) {
          throw undoRun?.() ? new AppError(codedText('ACCOUNT_UNREADABLE')) : error;
        }
        await sleep(RETRY_MS);
      }
    }
  }

  /**
   * Checks again with the current fills: a stop-loss may just have reached the daily limit. Returns the
   * position that the account is still to have.
   */
  async function recheck(run: ClientStrategyEvaluation, record: Execution): Promise<number> {
    const fills = await readFills(run, record.account);
    const refusal = findRefusal(run, record, parts, fills);
    if (refusal) throw new AppError(refusal.reason);
    return wholePosition(run.context.position?.position ?? 0);
  }

  /** Returns why an entry comes too soon after another order of the strategy. The server delays exits. */
  function findEarlierOrder(record: Execution): Refusal | null {
    const isExiting = liveOrders.listWaitingExits(record).some((exit) => !letsPass(exit, record));
    const reason = isExiting
      ? codedText('OVERLAP_GUARD', { reason: [codedText('EXIT_WAITING')] })
      : findOverlap(journal.list(), record, now());
    return reason && { reason, needsCard: false };
  }

  /** Sends the order unless something forbids it. */
  function handleLive(run: ClientStrategyEvaluation, record: Execution): void {
    const isExit = record.payload.intent === 'exit';
    const earlier = journal.findEarlier(record);
    if (earlier) {
      // A match leads to one order, and this one's was another.
      if (isExit && !closesSameSide(earlier, record))
        reportRefusal(journal, record, codedText('SIGNAL_USED'));
      return;
    }
    // An order under way counts as a trade, and would seem to use up the limit.
    const refusal = (isExit ? null : findEarlierOrder(record)) ?? findRefusal(run, record, parts);
    if (!refusal) void liveOrders.send(record, () => recheck(run, record));
    // Other strategies ask again, if there is still a reason at the current price.
    else if (isExit && record.asksOnce) liveOrders.postpone(record, refusal.reason);
    else reportRefusal(journal, record, refusal.reason, refusal.needsCard);
  }

  return function handleRun(run: ClientStrategyEvaluation): void {
    const { strategy, context, report } = run;
    if (!report?.ok || !strategy.definition) return;
    const executionKey = executionKeyOf(run);
    const place = strategySymbolKey({ strategyId: strategy.id, symbol: context.symbol });
    if (lastProcessed.get(place) === executionKey) return;
    lastProcessed.set(place, executionKey);
    if (!report.result.matched) return approvals.endRejections(run, null);
    const { intent, needsApproval, refused } = buildStrategyOrder(run, executionKey);
    const isLive = strategy.definition.executionMode === 'live' && !needsApproval;
    approvals.endRejections(run, intent);
    cancelEntries(run);
    refused.forEach(({ intent: order, refusal }, index) =>
      reportRefusal(journal, makeRecord(run, order, index), refusal),
    );
    if (!intent) return;
    const record = makeRecord(run, intent);
    const isEntry = record.payload.intent !== 'exit';
    // It was meant for that time's price.
    const isTooLate = report.isLate && (isEntry || report.result.actions.some(asksToEnter));
    if (context.accountStatus === 'none')
      reportRefusal(journal, record, codedText('BROKER_NOT_SET_UP'));
    else if (isTooLate || (isEntry && journal.hasEnteredBefore(record))) {
      const reason = codedText(isTooLate ? 'TOO_LATE_FOR_ENTRY' : 'SIGNAL_USED');
      // A page that starts restores the last match, which may repeat what the user has been asked.
      const isKnown = journal.findEarlier(record) ?? approvals.findKnown(record);
      if (!isKnown) reportRefusal(journal, record, reason);
    } else if (
      isAlreadyExiting(journal.list(), liveOrders.listWaitingExits(record), record, now())
    ) {
      // The earlier exit may be at a price that is never reached.
      // A page that starts restores the last match, whose exit may still wait.
      const isLost = record.asksOnce && isAtLimit(record) && !journal.findEarlier(record);
      const refusal = isLost && findEarlierOrder(record);
      if (refusal) reportRefusal(journal, record, refusal.reason, refusal.needsCard);
    } else if (isLive) {
      handleLive(run, record);
    } else if (!journal.findEarlier(record)) {
      approvals.request(record);
    }
  };
}
