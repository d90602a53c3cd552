/**
 * The layout of the home screen, and the file for each part:
 *
 *   left, 20rem wide    left-column.tsx    the list (watch-list.tsx), or the account with its
 *                                          positions and orders (portfolio-tab.tsx); below, the
 *                                          signals of lab strategies
 *   middle, scrolls     main-column.tsx    daily briefing, broker banner, orders that wait for
 *                                          approval, chart (chart-card.tsx), strategy monitor, news,
 *                                          direction predictions, daily trades
 *   right               rail.tsx           copilot, snapshot, order ticket; only with a symbol. In a
 *                                          narrow window it hides the left part while it is open
 *   above all           here               dialogs
 */
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { lazyPanel } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { ImportCopilot } from './copilot';
import { LeftColumn } from './left-column';
import { MainColumn } from './main-column';
import { Rail } from './rail';
import { StrategyLab } from './strategy-lab';

const GetStartedVideo = lazyPanel(
  async () => (await import('./get-started-video')).GetStartedVideo,
);

export function WatchlistLayout() {
  const { t } = useI18n();
  const { list } = useDesk();
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  return (
    <>
      <div className="@container/workspace relative flex h-full overflow-clip rtl:flex-row-reverse">
        <h1 className="sr-only">{t('watchlist.tabs.watchList')}</h1>
        <LeftColumn />
        <MainColumn />
        {selectedSymbol && <Rail symbol={selectedSymbol} />}
      </div>
      <ImportCopilot />
      <StrategyLab />
      <GetStartedVideo />
    </>
  );
}
