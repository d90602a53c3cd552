/** What the user sees of strategy orders. */
import { isSameAccount } from '../../../shared/account-names';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isAnswered, isHidden, type Execution } from './journal';
import {
  hasNoOrder,
  hasOrder,
  isSameEtDayRecord,
  orderIntentKey,
  pendingIntentKey,
  strategySymbolKey,
} from './records';

type Record = StrategyExecutionRecord;

const MAX_RECORDS = 50;
/** Open windows evaluate a strategy at almost the same time, and each asks for its approval. */
const MAX_WINDOW_DELAY_MS = 5_000;

const isSameIntent = (one: Record, other: Record) =>
  pendingIntentKey(one) === pendingIntentKey(other);

const isSentUnasked = ({ status, isApproved }: Record) =>
  status === 'live_submitted' && !isApproved;

function isOfOtherWindow(one: Record, other: Record): boolean {
  const delay = Math.abs(Date.parse(one.createdAt) - Date.parse(other.createdAt));
  return (
    delay < MAX_WINDOW_DELAY_MS &&
    orderIntentKey(one) === orderIntentKey(other) &&
    isSameAccount(one.account, other.account)
  );
}

export function listRecords(executions: readonly Execution[], now: number) {
  const byTime = executions.toSorted((first, next) => first.changedAt - next.changedAt);
  /** Leaves out those that a newer one replaces. */
  const select = (
    isListed: (one: Execution) => boolean,
    isReplacedBy: (newer: Execution, one: Execution) => boolean,
  ) =>
    byTime.filter(
      (one, index) =>
        isListed(one) && !byTime.slice(index + 1).some((newer) => isReplacedBy(newer, one)),
    );
  const isOfToday = ({ record }: Execution) => hasOrder(record) && isSameEtDayRecord(record, now);

  const isPending = ({ record }: Execution) => record.status === 'pending_manual';

  const isSameRequest = (one: Execution, other: Execution) =>
    isSameIntent(one.record, other.record) || isOfOtherWindow(one.record, other.record);

  const pending = select(
    (one) => isPending(one) && (one.isOwn || isOfToday(one)),
    (newer, one) =>
      (!one.isOwn || (!newer.isOwn && isAnswered(newer))) && isSameRequest(newer, one),
  ).filter(
    (one, _index, all) => one.isOwn || !all.some((own) => own.isOwn && isSameRequest(own, one)),
  );
  const failed = select(
    ({ hasCard, record }) => hasCard && record.error !== null,
    (newer, { record }) =>
      hasNoOrder(record) &&
      (((newer.hasCard || isPending(newer)) && isSameIntent(newer.record, record)) ||
        // The user has answered there.
        isOfOtherWindow(newer.record, record)),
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
  };
}
