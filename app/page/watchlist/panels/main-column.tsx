import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { DailyTradesPanel } from '../../trading';
import { BrokerBanner } from '../broker/broker-banner';
import { loadDailyTrades } from '../broker/daily-trades';
import { useDesk } from '../desk/desk';
import { StrategyDesk } from '../strategies/strategy-desk';
import { ChartCard } from './chart-card';
import { ComingPanel } from './coming-panel';
import { DailyBrief } from './daily-brief';
import { Direction } from './direction';
import { News } from './news';

function DailyTrades() {
  const desk = useDesk();
  const trades = useStore(desk.broker, (state) => state.trades);
  const isLoading = useStore(desk.broker, (state) => state.areTradesLoading);
  const error = useStore(desk.broker, (state) => state.tradesError);
  return (
    <DailyTradesPanel
      externalData={trades}
      externalLoading={isLoading}
      externalError={error}
      onRefresh={() => void loadDailyTrades(desk, { forceRefresh: true })}
    />
  );
}

export function MainColumn() {
  const { t } = useI18n();
  return (
    <div className="@container-size flex min-w-0 flex-1 flex-col gap-3 overflow-y-auto p-3 *:shrink-0">
      <DailyBrief />
      <BrokerBanner />
      <StrategyDesk />
      <ChartCard />
      <ComingPanel title={t('strategyMonitor.title')} />
      <News />
      <Direction />
      <DailyTrades />
    </div>
  );
}
