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

export function SignalToasts() {
  const desk = useDesk();
  return <StrategySignalToasts onApprove={(prefill) => suggestOrder(desk, prefill)} />;
}

/** The window, which loads when it first opens. */
export function StrategyLab() {
  const desk = useDesk();
  const symbol = useStore(desk.list, (state) => state.selectedSymbol);
  const isOpen = useStore(desk.panels, (state) => state.isStrategyLabOpen);
  const [wasOpened, setWasOpened] = useState(false);
  if (isOpen && !wasOpened) setWasOpened(true);
  if (!wasOpened) return null;
  return (
    <StrategyLabModal
      open={isOpen}
      onClose={() => desk.panels.set({ isStrategyLabOpen: false })}
      defaultSymbol={symbol ?? ''}
      onEditWithCopilot={(prompt) => askCopilot(desk, prompt)}
    />
  );
}
