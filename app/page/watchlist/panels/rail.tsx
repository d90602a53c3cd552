import { PanelRightClose, PanelRightOpen, Sparkles } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { IconButton, Tabs } from '../../foundation/ui';
import { TradingOrdersPanel } from '../../trading';
import { useDesk } from '../desk/desk';
import { RailCopilot } from './copilot';
import { Snapshot } from './snapshot';
import { useTicketHost } from './ticket-host';
import { setRailCollapsed } from './workspace-actions';

function Ticket({ symbol }: { symbol: string }) {
  return <TradingOrdersPanel {...useTicketHost(useDesk(), symbol)} />;
}

/** The panels of the selected symbol: copilot, snapshot and order ticket. */
export function Rail({ symbol }: { symbol: string }) {
  const { t } = useI18n();
  const desk = useDesk();
  const { panels } = desk;
  const tab = useStore(panels, (state) => state.railTab);
  const isCollapsed = useStore(panels, (state) => state.isRailCollapsed);

  if (isCollapsed) {
    return (
      <div className="flex w-12 shrink-0 flex-col items-center gap-3 border-l border-line bg-card py-1">
        <IconButton
          label={t('watchlist.rail.expand')}
          onClick={() => setRailCollapsed(desk, false)}
        >
          <PanelRightOpen size={16} />
        </IconButton>
        <Sparkles size={16} aria-hidden className="text-violet" />
      </div>
    );
  }
  return (
    <Tabs
      label={symbol}
      selected={tab}
      onSelect={(railTab) => panels.set({ railTab })}
      actions={
        <IconButton
          label={t('watchlist.rail.collapse')}
          onClick={() => setRailCollapsed(desk, true)}
        >
          <PanelRightClose size={16} />
        </IconButton>
      }
      tabs={[
        {
          id: 'copilot',
          label: t('watchlist.rail.copilot'),
          content: <RailCopilot />,
          keepMounted: true,
        },
        {
          id: 'snapshot',
          label: t('watchlist.rail.snapshot'),
          content: <Snapshot symbol={symbol} />,
        },
        {
          id: 'orders',
          label: t('watchlist.rail.orders'),
          content: <Ticket symbol={symbol} />,
        },
      ]}
      className="w-[clamp(352px,28.6vw,429px)] shrink-0 border-l border-line bg-card"
    />
  );
}
