/** What the user sees of strategy orders. */
import { groupBy } from '../../../shared/group-by';
import { etDateOf } from '../../../shared/market-time';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isStopLoss } from '../../../shared/strategy-order-rules';
import { isAnswered, isHidden, type Execution } from './journal';
import {
  hasNoOrder,
  hasOrder,
  isSurplus,
  isRefusedFor,
  isSameEtDayRecord,
  pendingIntentKey,
  strategySymbolKey,
} from './records';
import { findReachedLimit } from './refusals';

type Record = StrategyExecutionRecord;

const MAX_RECORDS = 50;

const isSameIntent = (one: Execution, other: Execution) =>
  pendingIntentKey(one.record) === pendingIntentKey(other.record);

/** "Each morning, a stop at yesterday's low" may fail each morning. */
const isStopOfNextDay = ({ record: newer }: Execution, { record }: Execution) =>
  isStopLoss(newer) &&
  isStopLoss(record) &&
  strategySymbolKey(newer) === strategySymbolKey(record) &&
  etDateOf(newer.createdAt) !== etDateOf(record.createdAt);

/** A strategy may move its stop-loss each minute. */
const isSentUnasked = (record: Record) =>
  record.status === 'live_submitted' && !record.isApproved && !isStopLoss(record);

/** A stop-loss that waits for its minute hasn't failed. */
const isDelayed = (record: Record) =>
  isStopLoss(record) && record.isRetried === true && isRefusedFor(record, 'ORDER_TOO_SOON');

export function listRecords(executions: readonly Execution[], now: number) {
  const byTime = executions.toSorted((first, next) => first.changedAt - next.changedAt);
  const byPlace = groupBy(byTime, ({ record }) => strategySymbolKey(record));
  const listNewer = (one: Execution) => {
    const samePlace = byPlace.get(strategySymbolKey(one.record))!;
    return samePlace.slice(samePlace.indexOf(one) + 1);
  };
  /** Leaves out those that a newer one of the same strategy and symbol replaces. */
  const select = (
    isListed: (one: Execution) => boolean,
    isReplacedBy: (newer: Execution, one: Execution) => boolean,
  ) =>
    byTime.filter(
      (one) => isListed(one) && !listNewer(one).some((newer) => isReplacedBy(newer, one)),
    );
  const isOfToday = ({ record }: Execution) => hasOrder(record) && isSameEtDayRecord(record, now);

  const isPending = ({ record }: Execution) => record.status === 'pending_manual';

  const pending = select(
    (one) => isPending(one) && hasOrder(one.record),
    (newer, one) => (isPending(newer) || isAnswered(newer)) && isSameIntent(newer, one),
  );
  const failed = select(
    ({ hasCard, record }) => hasCard && record.error !== null && !isDelayed(record),
    (newer, one) =>
      hasNoOrder(one.record) &&
      !isSurplus(one.record) &&
      newer.hasCard &&
      (isSameIntent(newer, one) || isStopOfNextDay(newer, one)),
  );
  const sent = select(
    (one) => isSentUnasked(one.record) && isOfToday(one),
    ({ record: newer }, { record }) =>
      isSentUnasked(newer) && strategySymbolKey(newer) === strategySymbolKey(record),
  );
  const recent = executions.filter(
    (one) => (one.isOwn && !isHidden(one.record)) || pending.includes(one),
  );
  const toRecords = (list: readonly Execution[]) => list.map(({ record }) => record);
  return {
    /** Since the page was opened, newest first. */
    records: toRecords(recent.slice(-MAX_RECORDS).reverse()),
    pendingManualRecords: toRecords(pending.reverse()),
    /**
     * Orders that failed, have a warning or no known outcome, and exits that weren't sent, including
     * those of earlier page loads.
     */
    failedRecords: toRecords(failed),
    /** Today's orders that nobody has approved: the newest of each strategy and symbol. */
    sentRecords: toRecords(sent),
    /** Today's entries that a daily limit has held back. */
    limitedRecords: toRecords(
      executions.filter((one) => isOfToday(one) && findReachedLimit(one.record)),
    ),
  };
}
