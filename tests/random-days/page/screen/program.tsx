/** What runs in each window: the home screen's whole work and its strategies, without a picture. */
import { createRoot } from 'react-dom/client';
import {
  defaultIdleState,
  IdleDataSaverContext,
} from '../../../../app/page/foundation/idle/idle-state';
import { useSignalLog } from '../../../../app/page/strategy-engine';
import { useAlerts } from '../../../../app/page/watchlist/alerts/use-alerts';
import { createDesk, DeskContext, type Desk } from '../../../../app/page/watchlist/desk/desk';
import { DeskWork } from '../../../../app/page/watchlist/desk/desk-work';
import { useStrategies } from '../../../../app/page/watchlist/strategies/use-strategies';
import type { Screen, ScreenOptions } from './types';

type Execution = ReturnType<typeof useStrategies>;

interface TraderProps {
  desk: Desk;
  onRender: (execution: Execution) => void;
}

/** Does the work of `StrategyDesk`. */
function Trader({ desk, onRender }: TraderProps) {
  const { addSignal } = useSignalLog({ storagePrefix: 'client_strategy_signals_' });
  onRender(useStrategies(desk, addSignal));
  useAlerts(desk, addSignal);
  return null;
}

export function openScreen({ isWatched }: ScreenOptions): Screen {
  const desk = createDesk();
  let execution: Execution | undefined;
  createRoot(document.createElement('main')).render(
    <IdleDataSaverContext value={{ ...defaultIdleState, isUiDataSaverActive: !isWatched }}>
      <DeskContext value={desk}>
        <DeskWork desk={desk} />
        <Trader desk={desk} onRender={(latest) => (execution = latest)} />
      </DeskContext>
    </IdleDataSaverContext>,
  );
  return {
    listPositions: () => desk.broker.get().account?.positions ?? [],
    listRuns: () => desk.strategies.get().runs,
    listRecords: () => execution?.records ?? [],
    listApprovals: () => execution?.pendingManualRecords ?? [],
    listFailures: () => execution?.failedRecords ?? [],
    approve: (id) => void execution?.approveRecord(id),
    reject: (id) => execution?.rejectRecord(id),
  };
}
