import { useEffect, useRef, useState, type MouseEvent } from 'react';
import { useI18n } from '../../foundation/i18n';
import { useSignalLog } from '../../strategy-engine';
import { useAlerts } from '../alerts/use-alerts';
import { useDesk } from '../desk/desk';
import { ApprovalCard } from './approval-card';
import { useStrategies } from './use-strategies';

/** When a card goes, another one moves under the pointer: a press so soon wasn't meant for it. */
const SETTLE_MS = 600;

/** Runs strategies and alerts, and shows the orders that wait for the user; without any, nothing. */
export function StrategyDesk() {
  const { t } = useI18n();
  const desk = useDesk();
  const { signals, addSignal } = useSignalLog({ storagePrefix: 'client_strategy_signals_' });
  const { records, pendingManualRecords, approveRecord, rejectRecord } = useStrategies(
    desk,
    addSignal,
  );
  useAlerts(desk, addSignal);
  useEffect(() => desk.strategies.set({ signals }), [desk, signals]);

  /** Orders that the user has approved here: their cards stay until all is well. */
  const [approvedIds, setApprovedIds] = useState<readonly string[]>([]);
  const [closedIds, setClosedIds] = useState<readonly string[]>([]);
  const watched = records.filter(
    ({ id, status, error }) =>
      !closedIds.includes(id) &&
      (approvedIds.includes(id)
        ? status === 'submitting' || error !== null
        : // Sent by the strategy itself, and perhaps without its stop-loss.
          status === 'live_submitted' && error !== null),
  );
  const shown = [...watched, ...pendingManualRecords].sort((first, second) =>
    first.createdAt.localeCompare(second.createdAt),
  );

  const settledAt = useRef(0);
  const shownKey = shown.map(({ id }) => id).join();
  useEffect(() => {
    settledAt.current = performance.now() + SETTLE_MS;
  }, [shownKey]);
  const isMeant = ({ timeStamp, detail }: MouseEvent) =>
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
            if (!isMeant(event)) return;
            setApprovedIds((ids) => [...ids, record.id]);
            void approveRecord(record.id);
          }}
          onReject={(event) => {
            if (isMeant(event)) rejectRecord(record.id);
          }}
          onClose={() => setClosedIds((ids) => [...ids, record.id])}
        />
      ))}
    </section>
  );
}
