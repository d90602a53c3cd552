import { useEffect, useRef, type MouseEvent } from 'react';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { waitsForOpen } from '../../../shared/strategy-order-rules';
import { useI18n } from '../../foundation/i18n';
import { useMinuteClock } from '../../foundation/layout';
import { useStore } from '../../foundation/store';
import { useDesk } from '../desk/desk';
import { ApprovalCard } from './approval-card';
import { isHeldUntilOpen } from './record-error';
import { useClosedCards } from './use-closed-cards';

/**
 * When a card disappears, another one moves under the pointer. Clicks this soon aren't meant for
 * it.
 */
const SETTLE_MS = 600;

/**
 * The orders of strategies that wait for approval, that have failed, or that were sent without
 * approval.
 */
export function OrderCards() {
  const { t } = useI18n();
  const orders = useStore(useDesk().strategies, (state) => state.orders);
  const closedCards = useClosedCards();
  const now = useMinuteClock().getTime();
  const isOutdated = (record: StrategyExecutionRecord) =>
    isHeldUntilOpen(record) && !waitsForOpen(record.payload, record.account?.broker, now);
  const shown = orders
    ? [
        ...orders.records.filter(({ status }) => status === 'submitting'),
        ...[...new Set([...orders.failedRecords, ...orders.sentRecords])].filter(
          (record) => !closedCards.isClosed(record.id) && !isOutdated(record),
        ),
        ...orders.pendingManualRecords,
      ].sort((first, second) => first.createdAt.localeCompare(second.createdAt))
    : [];

  const settledAt = useRef(0);
  const shownKey = shown.map(({ id }) => id).join();
  useEffect(() => {
    settledAt.current = performance.now() + SETTLE_MS;
  }, [shownKey]);
  const isIntended = ({ timeStamp, detail }: MouseEvent) =>
    detail <= 1 && timeStamp >= settledAt.current;

  if (shown.length === 0) return null;
  return (
    <section
      aria-label={t('strategyApprovals.title')}
      className="flex max-h-64 flex-col gap-2 overflow-y-auto"
    >
      {shown.map((record) => (
        <ApprovalCard
          key={record.id}
          record={record}
          onApprove={(event) => {
            if (isIntended(event)) void orders?.approveRecord(record.id);
          }}
          onReject={(event) => {
            if (isIntended(event)) orders?.rejectRecord(record.id);
          }}
          onClose={() => closedCards.close(record.id)}
        />
      ))}
    </section>
  );
}
