import { useLayoutEffect, useRef } from 'react';
import { isOrderOf } from '../../../shared/strategy-order-rules';
import { translateCodedText, useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { DailyTradesPanel } from '../../trading';
import { BrokerBanner } from '../broker/broker-banner';
import { loadBroker } from '../broker/load-broker';
import { OrderNoticeList } from '../broker/order-notice-list';
import { useDesk } from '../desk/desk';
import { OrderCards } from '../strategies/order-cards';
import { RunningStrategies } from '../strategies/running-strategies';
import { StrategyNoticeList } from '../strategies/strategy-notice-list';
import { ChartCard } from './chart-card';
import { DailyBrief } from './daily-brief';
import { Direction } from './direction';
import { holdChart } from './hold-chart';
import { News } from './news';
import { StrategyMonitor } from './strategy-lab';

function DailyTrades() {
  const { t } = useI18n();
  const desk = useDesk();
  const trades = useStore(desk.broker, (state) => state.trades);
  const isLoading = useStore(desk.broker, (state) => state.areTradesLoading);
  const error = useStore(desk.broker, (state) => state.tradesError);
  const strategies = useStore(desk.strategies, (state) => state.documents);
  return (
    <DailyTradesPanel
      externalData={trades}
      externalLoading={isLoading}
      externalError={error && translateCodedText(t, error)}
      findStrategyName={(orderRef) => strategies.find(({ id }) => isOrderOf(id, orderRef))?.name}
      onRefresh={() => void loadBroker(desk, { silent: true, forceRefresh: true })}
    />
  );
}

export function MainColumn() {
  const column = useRef<HTMLDivElement>(null);
  const briefing = useRef<HTMLDivElement>(null);
  const notices = useRef<HTMLDivElement>(null);
  const chart = useRef<HTMLDivElement>(null);
  useLayoutEffect(
    () =>
      holdChart(column.current!, {
        briefing: briefing.current!,
        notices: notices.current!,
        chart: chart.current!,
      }),
    [],
  );
  return (
    <div
      ref={column}
      className="@container-size relative flex min-w-0 flex-1 flex-col gap-3 overflow-y-auto p-3 *:shrink-0"
    >
      <div ref={briefing} className="[overflow-anchor:none]">
        <DailyBrief />
      </div>
      {/* Stays visible while the column scrolls, and leaves room for the chart. The shadow hides what scrolls above. */}
      <div
        ref={notices}
        className="sticky top-0 z-20 flex max-h-[60cqh] flex-col gap-3 overflow-y-auto rounded-b-md bg-page shadow-[0_-0.75rem_var(--color-page)] [overflow-anchor:none] *:shrink-0 empty:hidden"
      >
        <BrokerBanner />
        <OrderCards />
        <OrderNoticeList />
        <StrategyNoticeList />
      </div>
      <div ref={chart}>
        <ChartCard />
      </div>
      <RunningStrategies />
      <StrategyMonitor />
      <News />
      <Direction />
      <DailyTrades />
    </div>
  );
}
