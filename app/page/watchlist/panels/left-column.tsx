import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Tabs } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { PortfolioTab } from './portfolio-tab';
import { WatchList } from './watch-list';
import { openPortfolio } from './workspace-actions';

export function LeftColumn() {
  const { t } = useI18n();
  const desk = useDesk();
  const leftTab = useStore(desk.panels, (state) => state.leftTab);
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
      className="w-80 shrink-0 border-e border-line bg-card"
    />
  );
}
