/*
 * Switches one dialog between the lists of strategies and the detail of the selected one. The
 * lab's store decides which is shown: going back clears selectedId, and changes and deletions are
 * passed to the lab. The lab belongs to this component and not to the open dialog, so it outlives
 * closing the window while the component stays mounted.
 */
import { useEffect, useState } from 'react';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Dialog, StatusDot } from '../../foundation/ui';
import { ErrorBox } from '../common/error-box';
import { StrategyDetail } from '../detail/strategy-detail';
import { LabHeading } from './lab-heading';
import { LabLists } from './lab-lists';
import { createLab } from './lab-store';

interface StrategyLabModalProps {
  open: boolean;
  onClose: () => void;
  /** The workspace's symbol; may be empty. */
  defaultSymbol: string;
  onEditWithCopilot?: (prompt: string) => void;
}

/** The window to add, edit, backtest and activate Python strategies. */
export function StrategyLabModal({
  open,
  onClose,
  defaultSymbol,
  onEditWithCopilot,
}: StrategyLabModalProps) {
  const { t } = useI18n();
  // The function itself is passed, not its result, so that later renders keep the same lab instead
  // of creating another.
  const [lab] = useState(createLab);
  const { strategies, selectedId, errorText, codexAvailable } = useStore(lab.store);
  // Whatever lab.open() returns becomes the effect's cleanup, which React runs when the window
  // closes or unmounts.
  useEffect(() => (open ? lab.open() : undefined), [lab, open]);
  // Must stay below the hooks, which React needs to run in the same order on every render.
  if (!open) return null;

  // Undefined also when the selected id is no longer in the list; the lists are shown then.
  const selected = strategies.find(({ id }) => id === selectedId);
  return (
    <Dialog
      title={t('strategyLab.title')}
      heading={<LabHeading strategies={strategies} onClose={onClose} />}
      closeLabel={t('strategyLab.close')}
      onClose={onClose}
      width="large"
      className="h-[82dvh]"
      footer={
        <p className="me-auto flex items-center gap-2.5 text-sm text-muted">
          <StatusDot tone="accent" />
          {t('strategyLab.footerNote')}
        </p>
      }
    >
      {selected ? (
        <div className="flex flex-col gap-4">
          <ErrorBox text={errorText} />
          <StrategyDetail
            key={selected.id}
            strategy={selected}
            codexAvailable={codexAvailable}
            onBack={() => lab.store.set({ selectedId: null })}
            onChanged={lab.applyChange}
            onDeleted={() => lab.applyDeletion(selected.id)}
            onEditWithCopilot={
              onEditWithCopilot &&
              ((prompt) => {
                // Hands over the prompt first, then closes this window.
                onEditWithCopilot(prompt);
                onClose();
              })
            }
          />
        </div>
      ) : (
        <LabLists lab={lab} defaultSymbol={defaultSymbol} />
      )}
    </Dialog>
  );
}
