import { useI18n } from '../../foundation/i18n';
import { UpdateDownloadProgress } from '../../foundation/notifications';
import { useStore } from '../../foundation/store';
import { classNames, Tabs } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { PortfolioTab } from './portfolio-tab';
import { SignalToasts } from './strategy-lab';
import { WatchList } from './watch-list';
import { openPortfolio } from './workspace-actions';

/** What opens by itself has a place of its own below, so that it covers neither chart nor buttons. */
export function LeftColumn() {
  const { t } = useI18n();
  const desk = useDesk();
  const leftTab = useStore(desk.panels, (state) => state.leftTab);
  const hasRail = useStore(desk.list, (state) => state.selectedSymbol !== null);
  const isRailCollapsed = useStore(desk.panels, (state) => state.isRailCollapsed);
  // Without room for all three, the open rail takes this column's place, not the chart's.
  const mayHide = hasRail && !isRailCollapsed;
  return (
    <div
      className={classNames(
        'flex w-80 shrink-0 flex-col border-r border-line bg-card',
        mayHide &&
          '@max-5xl/workspace:absolute @max-5xl/workspace:bottom-0 @max-5xl/workspace:left-0 @max-5xl/workspace:z-30 @max-5xl/workspace:border-0 @max-5xl/workspace:bg-transparent',
      )}
    >
      <Tabs
        label={t('watchlist.tabs.watchList')}
        selected={leftTab}
        onSelect={(tab) =>
          tab === 'portfolio' ? openPortfolio(desk) : desk.panels.set({ leftTab: tab })
        }
        tabs={[
          { id: 'watchlist', label: t('watchlist.tabs.watchList'), content: <WatchList /> },
          { id: 'portfolio', label: t('watchlist.tabs.portfolio'), content: <PortfolioTab /> },
        ]}
        className={classNames('flex-1', mayHide && '@max-5xl/workspace:hidden')}
      />
      <SignalToasts />
      <UpdateDownloadProgress />
    </div>
  );
}
