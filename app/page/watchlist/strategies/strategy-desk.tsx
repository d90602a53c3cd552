import { useEffect, useRef, type MouseEvent } from 'react';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { waitsForOpen } from '../../../shared/strategy-order-rules';
import { useI18n } from '../../foundation/i18n';
import { useMinuteClock } from '../../foundation/layout';
import { useSignalLog } from '../../strategy-engine';
import { useAlerts } from '../alerts/use-alerts';
import { useDesk } from '../desk/desk';
import { ApprovalCard } from './approval-card';
import { isHeldUntilOpen } from './record-error';
import { useClosedCards } from './use-closed-cards';
import { useSentOrderNotices } from './use-sent-order-notices';
import { useStrategies } from './use-strategies';

/**
 * When a card disappears, another one moves under the pointer. Clicks this soon aren't meant for
 * it.
 */
const SETTLE_MS = 600;

/**
 * Runs strategies and alerts, and shows their orders: those that wait for approval, that have
 * failed, or that were sent without approval.
 */
export function StrategyDesk() {
  const { t } = useI18n();
  const desk = useDesk();
  const { signals, addSignal } = useSignalLog({ storagePrefix: 'client_strategy_signals_' });
  const { records, pendingManualRecords, failedRecords, sentRecords, ...execution } = useStrategies(
    desk,
    addSignal,
  );
  useAlerts(desk, addSignal);
  useEffect(() => desk.strategies.set({ signals }), [desk, signals]);

  const closedCards = useClosedCards();
  const now = useMinuteClock().getTime();
  useSentOrderNotices(sentRecords);
  const isOutdated = (record: StrategyExecutionRecord) =>
    isHeldUntilOpen(record) && !waitsForOpen(record.payload, record.account?.broker, now);
  const shown = [
    ...records.filter(({ status }) => status === 'submitting'),
    ...[...new Set([...failedRecords, ...sentRecords])].filter(
      (record) => !closedCards.isClosed(record.id) && !isOutdated(record),
    ),
    ...pendingManualRecords,
  ].sort((first, second) => first.createdAt.localeCompare(second.createdAt));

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
            if (isIntended(event)) void execution.approveRecord(record.id);
          }}
          onReject={(event) => {
            if (isIntended(event)) execution.rejectRecord(record.id);
          }}
          onClose={() => closedCards.close(record.id)}
        />
      ))}
    </section>
  );
}
