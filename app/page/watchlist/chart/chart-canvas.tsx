import { useEffect, useEffectEvent, useRef } from 'react';
import type { BrokerOrder, BrokerPosition } from '../../../shared/broker-records';
import type { MarketBar } from '../../../shared/market-bars';
import type { PriceChartType } from '../../foundation/charts';
import { useI18n } from '../../foundation/i18n';
import type { OrderEditRequest } from '../../trading';
import type { Comparison } from './comparison-line';
import { openLiveChart, type LiveChart, type LiveChartListeners } from './open-live-chart';
import type { Drawn } from './paint-drawings';
import type { ViewRange } from './price-view';

interface ChartCanvasProps extends Omit<LiveChartListeners, 'getTranslate'> {
  type: PriceChartType;
  barSize: string;
  data: readonly MarketBar[];
  comparison: Comparison;
  orders: readonly BrokerOrder[];
  position: BrokerPosition | undefined;
  editedOrder: OrderEditRequest | null;
  drawn: Drawn;
}

/** Passes changed props on to the live chart. */
export function ChartCanvas({
  type,
  barSize,
  data,
  comparison,
  orders,
  position,
  editedOrder,
  drawn,
  ...listeners
}: ChartCanvasProps) {
  const { t } = useI18n();
  const place = useRef<HTMLDivElement>(null);
  const chart = useRef<LiveChart>(null);
  /** A new chart type starts with the view of the previous chart. */
  const lastView = useRef<{ barSize: string; range: ViewRange | null }>(null);

  const latest = useEffectEvent(() => ({ ...listeners, t }));

  useEffect(() => {
    const last = lastView.current;
    const opened = openLiveChart(place.current!, {
      type,
      barSize,
      range: last?.barSize === barSize ? last.range : null,
      isDrawing: () => latest().isDrawing(),
      onPress: (point) => latest().onPress(point),
      onOrderEdit: (request) => latest().onOrderEdit(request),
      getTranslate: () => latest().t,
      getOverlays: () => latest().getOverlays(),
      onHover: (time) => latest().onHover(time),
      onVisibleBars: (bars) => latest().onVisibleBars(bars),
    });
    chart.current = opened;
    return () => {
      lastView.current = { barSize, range: opened.getRange() };
      opened.remove();
    };
  }, [type, barSize]);

  // Each effect also runs after the chart was reopened, to fill it again.
  const { symbol, color, bars } = comparison;
  useEffect(() => chart.current?.setBars(data), [data, type, barSize]);
  useEffect(
    () => chart.current?.setComparison({ symbol, color, bars }),
    [symbol, color, bars, type, barSize],
  );
  useEffect(
    () => chart.current?.setOrders(orders, position, editedOrder),
    [orders, position, editedOrder, t, type, barSize],
  );
  useEffect(() => chart.current?.setDrawn(drawn), [drawn, type, barSize]);

  return <div ref={place} className="absolute inset-0" />;
}
