/** What the user sees of strategy orders. */
import { isSameAccount } from '../../../shared/account-names';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isHidden, type Execution } from './journal';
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

const isPending = ({ record }: Execution) => record.status === 'pending_manual';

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
  const isReplaced = (one: Execution, isBy: (newer: Execution) => boolean) =>
    byTime.slice(byTime.indexOf(one) + 1).some(isBy);

  const pending = executions.filter(
    (one) =>
      isPending(one) &&
      (one.isOwn ||
        (hasOrder(one.record) &&
          isSameEtDayRecord(one.record, now) &&
          !isReplaced(
            one,
            ({ record }) => isSameIntent(record, one.record) || isOfOtherWindow(record, one.record),
          ))),
  );
  const failed = byTime.filter(
    (one) =>
      one.hasCard &&
      one.record.error &&
      !(
        hasNoOrder(one.record) &&
        isReplaced(one, ({ record, hasCard }) => hasCard && isSameIntent(record, one.record))
      ),
  );
  const sent = byTime.filter(
    (one) =>
      isSentUnasked(one.record) &&
      hasOrder(one.record) &&
      isSameEtDayRecord(one.record, now) &&
      !isReplaced(
        one,
        ({ record }) =>
          isSentUnasked(record) && strategySymbolKey(record) === strategySymbolKey(one.record),
      ),
  );
  const recent = executions.filter(
    (one) => (one.isOwn && !isHidden(one.record)) || pending.includes(one),
  );
  const toRecords = (list: readonly Execution[]) => list.map(({ record }) => record);
  return {
    records: toRecords(recent.slice(-MAX_RECORDS).reverse()),
    pendingManualRecords: toRecords(pending.reverse()),
    failedRecords: toRecords(failed),
    sentRecords: toRecords(sent),
  };
}
