/** Connects the strategy lab's monitor, window and signal toasts to the desk. */
import { useState } from 'react';
import { useStore } from '../../foundation/store';
import { StrategyLabModal, StrategyMonitorCard, StrategySignalToasts } from '../../strategy-lab';
import { useDesk } from '../desk/desk';
import { askCopilot, startStrategyIntro, suggestOrder } from './workspace-actions';

export function StrategyMonitor() {
  const desk = useDesk();
  return (
    <StrategyMonitorCard
      onOpenStrategyLab={() => desk.panels.set({ isStrategyLabOpen: true })}
      onCreateStrategy={() => startStrategyIntro(desk)}
    />
  );
}

/** The signal toasts, and the window, which loads when it first opens. */
export function StrategyLab() {
  const desk = useDesk();
  const symbol = useStore(desk.list, (state) => state.selectedSymbol);
  const isOpen = useStore(desk.panels, (state) => state.isStrategyLabOpen);
  const isTicketShown = useStore(
    desk.panels,
    ({ railTab, isRailCollapsed }) => railTab === 'orders' && !isRailCollapsed,
  );
  const [wasOpened, setWasOpened] = useState(false);
  if (isOpen && !wasOpened) setWasOpened(true);
  return (
    <>
      <StrategySignalToasts
        // Moved beside the ticket, whose submit button they would cover.
        className={symbol && isTicketShown ? 'mr-(--rail-width)' : undefined}
        onApprove={(prefill) => suggestOrder(desk, prefill)}
      />
      {wasOpened && (
        <StrategyLabModal
          open={isOpen}
          onClose={() => desk.panels.set({ isStrategyLabOpen: false })}
          defaultSymbol={symbol ?? ''}
          onEditWithCopilot={(prompt) => askCopilot(desk, prompt)}
        />
      )}
    </>
  );
}
