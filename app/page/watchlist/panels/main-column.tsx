import { useStore } from '../../foundation/store';
import { DailyTradesPanel } from '../../trading';
import { BrokerBanner } from '../broker/broker-banner';
import { loadDailyTrades } from '../broker/daily-trades';
import { RefusedOrdersNotice } from '../broker/refused-orders-notice';
import { useDesk } from '../desk/desk';
import { StrategyDesk } from '../strategies/strategy-desk';
import { ChartCard } from './chart-card';
import { DailyBrief } from './daily-brief';
import { Direction } from './direction';
import { News } from './news';
import { StrategyMonitor } from './strategy-lab';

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
  return (
    <div className="@container-size flex min-w-0 flex-1 flex-col gap-3 overflow-y-auto p-3 *:shrink-0">
      <DailyBrief />
      <BrokerBanner />
      <RefusedOrdersNotice />
      <StrategyDesk />
      <ChartCard />
      <StrategyMonitor />
      <News />
      <Direction />
      <DailyTrades />
    </div>
  );
}
