import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { classNames, Tabs } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { PortfolioTab } from './portfolio-tab';
import { WatchList } from './watch-list';
import { openPortfolio } from './workspace-actions';

export function LeftColumn() {
  const { t } = useI18n();
  const desk = useDesk();
  const leftTab = useStore(desk.panels, (state) => state.leftTab);
  const hasRail = useStore(desk.list, (state) => state.selectedSymbol !== null);
  const isRailCollapsed = useStore(desk.panels, (state) => state.isRailCollapsed);
  return (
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
      className={classNames(
        'w-80 shrink-0 border-r border-line bg-card',
        // Without room for all three, the open rail takes this column's place, not the chart's.
        hasRail && !isRailCollapsed && '@max-5xl/workspace:hidden',
      )}
    />
  );
}
