/** What runs in each window: the home screen's whole work and its strategies, without a picture. */
import { createRoot } from 'react-dom/client';
import { I18nProvider } from '../../../../app/page/foundation/i18n';
import {
  defaultIdleState,
  IdleDataSaverContext,
} from '../../../../app/page/foundation/idle/idle-state';
import { useSignalLog } from '../../../../app/page/strategy-engine';
import { useAlerts } from '../../../../app/page/watchlist/alerts/use-alerts';
import {
  describeAccount,
  describePositions,
} from '../../../../app/page/watchlist/copilot-context/describe-account';
import { createDesk, DeskContext, type Desk } from '../../../../app/page/watchlist/desk/desk';
import { DeskWork } from '../../../../app/page/watchlist/desk/desk-work';
import { useStrategies } from '../../../../app/page/watchlist/strategies/use-strategies';
import { createHands, Ticket } from './hands';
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

export function openScreen({ isWatched, ...listeners }: ScreenOptions): Screen {
  const desk = createDesk();
  let execution: Execution | undefined;
  let ticket: Parameters<Parameters<typeof Ticket>[0]['onRender']>[0];
  const root = createRoot(document.createElement('main'));
  const render = (isUiDataSaverActive: boolean) =>
    root.render(
      <I18nProvider>
        <IdleDataSaverContext value={{ ...defaultIdleState, isUiDataSaverActive }}>
          <DeskContext value={desk}>
            <DeskWork desk={desk} />
            <Trader desk={desk} onRender={(latest) => (execution = latest)} />
            <Ticket desk={desk} {...listeners} onRender={(latest) => (ticket = latest)} />
          </DeskContext>
        </IdleDataSaverContext>
      </I18nProvider>,
    );
  render(!isWatched);
  return {
    look: () => render(false),
    ...createHands(desk, { getTicket: () => ticket, ...listeners }),
    describePositions: () => describePositions(desk),
    describeAccount: () => {
      const portfolio = describeAccount(desk);
      return portfolio?.netLiquidation === undefined ? null : portfolio;
    },
    listOrders: () => desk.broker.get().activeOrders,
    listLeftoverExits: () => desk.broker.get().leftoverExits.map(({ order }) => order),
    listMissingExits: () => desk.broker.get().trades?.missingExits ?? [],
    listRuns: () => desk.strategies.get().runs,
    listRecords: () => execution?.records ?? [],
    listApprovals: () => execution?.pendingManualRecords ?? [],
    listFailures: () => execution?.failedRecords ?? [],
    approve: (id) => void execution?.approveRecord(id),
    reject: (id) => execution?.rejectRecord(id),
  };
}
