/** What runs in each window: the desk's whole work, without a picture. */
import { createRoot } from 'react-dom/client';
import { I18nProvider } from '../../../../app/page/foundation/i18n';
import {
  defaultIdleState,
  IdleDataSaverContext,
} from '../../../../app/page/foundation/idle/idle-state';
import {
  describeAccount,
  describePositions,
} from '../../../../app/page/watchlist/copilot-context/describe-account';
import { createDesk, DeskContext, type Desk } from '../../../../app/page/watchlist/desk/desk';
import { DeskWork } from '../../../../app/page/watchlist/desk/desk-work';
import { showScreen } from '../../../../app/page/watchlist/desk/show-screen';
import { useStrategyPlans } from '../../../../app/page/watchlist/strategies/use-strategy-plans';
import { createHands, Ticket } from './hands';
import type { Screen, ScreenOptions } from './types';

/** Tells which strategies wait until the user lets them use real money. */
function Consent({ desk, onRender }: { desk: Desk; onRender: (ids: string[]) => void }) {
  const awaiting = useStrategyPlans(desk).filter(({ awaitsConsent }) => awaitsConsent);
  onRender(awaiting.map(({ strategy }) => strategy.id));
  return null;
}

export function openScreen({ isWatched, ...listeners }: ScreenOptions): Screen {
  const desk = createDesk();
  const isHome = () => desk.connection.get().isShown;
  const readOrders = () => desk.strategies.get().orders;
  let ticket: Parameters<Parameters<typeof Ticket>[0]['onRender']>[0];
  let awaitingConsent: string[] = [];
  const root = createRoot(document.createElement('main'));
  let leave = showScreen(desk);
  let isUiDataSaverActive = !isWatched;
  const render = () =>
    root.render(
      <I18nProvider>
        <IdleDataSaverContext value={{ ...defaultIdleState, isUiDataSaverActive }}>
          <DeskContext value={desk}>
            <DeskWork desk={desk} />
            <Consent desk={desk} onRender={(ids) => (awaitingConsent = ids)} />
            {isHome() && (
              <Ticket desk={desk} {...listeners} onRender={(latest) => (ticket = latest)} />
            )}
          </DeskContext>
        </IdleDataSaverContext>
      </I18nProvider>,
    );
  render();
  return {
    look() {
      isUiDataSaverActive = false;
      render();
    },
    isHome,
    leaveHome() {
      leave();
      render();
    },
    comeHome() {
      if (isHome()) return;
      leave = showScreen(desk);
      render();
    },
    ...createHands(desk, () => ticket),
    describePositions: () => describePositions(desk),
    describeAccount: () => {
      const portfolio = describeAccount(desk);
      return portfolio?.netLiquidation === undefined ? null : portfolio;
    },
    listOrders: () => desk.broker.get().activeOrders,
    listMissingExits: () => desk.broker.get().trades?.missingExits ?? [],
    listMissedChanges: () => desk.broker.get().trades?.missedChanges ?? [],
    readStrategies() {
      const { runs, orders } = desk.strategies.get();
      const { pendingManualRecords = [], failedRecords = [], limitedRecords = [] } = orders ?? {};
      const records = [...(orders?.records ?? []), ...limitedRecords];
      const cards = { approvals: pendingManualRecords, failures: failedRecords };
      return { runs, records, ...cards, awaitingConsent };
    },
    approve: (id) => void readOrders()?.approveRecord(id),
    reject: (id) => readOrders()?.rejectRecord(id),
  };
}
