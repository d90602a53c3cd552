import type { BrokerOrder, BrokerPosition, OrderId } from '../../../shared/broker-records';
import {
  createPriceLines,
  dragPriceLines,
  LineStyle,
  tokenColor,
  type AutoscaleInfoProvider,
  type ChartSeries,
  type IPriceLine,
} from '../../foundation/charts';
import { formatFixed, formatMoney } from '../../foundation/format';
import type { Translate } from '../../foundation/i18n';
import { isAsEdited, movablePriceOf, toEditRequest, type OrderEditRequest } from '../../trading';
import { labelAtEdges } from './edge-labels';
import type { Box } from './label-placer';
import { widenRange } from './widen-range';

export interface OrderLinesOptions {
  /** The element that the chart was created in. */
  place: HTMLElement;
  series: ChartSeries;
  /** While the user is drawing, clicks don't grab orders. */
  isDrawing: () => boolean;
  /** The boxes covered by overlays, where no label can be read. */
  getCovered: () => Box[];
  getTranslate: () => Translate;
  onOrderEdit: (request: OrderEditRequest) => void;
}

/** Isolated, because the chart runs from left to right in Hebrew too. */
const titleOf = (name: string, size: string) => `\u2068${name} ${size}\u2069`;

const exitNames = { 'stop-loss': 'SL', 'take-profit': 'TP' };

function describeOrder(order: BrokerOrder, price: number, t: Translate) {
  const { action, orderType, totalQuantity, notional, role } = order;
  const side = t(action === 'BUY' ? 'portfolio.action.buy' : 'portfolio.action.sell');
  const name = role === 'parent' ? `${side} ${orderType}` : exitNames[role];
  const size = notional ? formatMoney(notional) : formatFixed(totalQuantity, 0);
  return {
    price,
    // Without the price, which the axis shows beside the line.
    title: titleOf(name, size),
    color: tokenColor(action === 'BUY' ? 'info' : 'loss'),
    lineWidth: 1,
    lineStyle: LineStyle.Dashed,
  } as const;
}

/** A line at the position's average cost. */
function describePosition({ position, averageCost }: BrokerPosition, t: Translate) {
  const name = t(position > 0 ? 'portfolio.side.long' : 'portfolio.side.short');
  return {
    price: averageCost ?? 0,
    title: titleOf(name, formatFixed(Math.abs(position), 0)),
    color: tokenColor('muted'),
    lineWidth: 1,
    lineStyle: LineStyle.SparseDotted,
  } as const;
}

/**
 * Draws lines at the prices of the working orders and at the position's average cost. Dragging an
 * order requests a new price: its line stays there until the change is sent or dropped.
 */
export function showOrderLines({
  place,
  series,
  isDrawing,
  getCovered,
  getTranslate,
  onOrderEdit,
}: OrderLinesOptions) {
  const orderLines = createPriceLines<OrderId>(series);
  const positionLine = createPriceLines<string>(series);
  let orders = new Map<OrderId, BrokerOrder>();
  /** The price change that the ticket holds and hasn't sent yet. */
  let edited: OrderEditRequest | null = null;
  let isDragging = false;

  const shownPriceOf = (order: BrokerOrder) =>
    edited && isAsEdited(order, edited) ? edited.newPrice : movablePriceOf(order);

  function draw(): void {
    const t = getTranslate();
    const drawn = [...orders].map(
      ([id, order]) => [id, describeOrder(order, shownPriceOf(order), t)] as const,
    );
    orderLines.set(new Map(drawn.filter(([, { price }]) => price > 0)));
  }

  function* listDraggableLines(): Generator<IPriceLine> {
    if (isDrawing()) return;
    for (const [id, line] of orderLines.lines) {
      const order = orders.get(id);
      if (order && toEditRequest(order)) yield line;
    }
  }

  function drop(line: IPriceLine, price: number | null): void {
    isDragging = false;
    const id = [...orderLines.lines].find(([, known]) => known === line)?.[0];
    draw();
    // The order may have filled during the drag.
    const order = id === undefined ? undefined : orders.get(id);
    if (!order || price === null) return;
    const edit = toEditRequest(order, price);
    if (edit) onOrderEdit(edit);
  }

  const autoscaleInfoProvider: AutoscaleInfoProvider = (readMarket) => {
    const market = readMarket();
    if (!market?.priceRange) return market;
    // Uses the orders' prices, not the lines': the scale must not move under a dragged line.
    const prices = [...orders.values()].map(movablePriceOf).filter((price) => price > 0);
    return { ...market, priceRange: widenRange(market.priceRange, prices) };
  };
  series.applyOptions({ autoscaleInfoProvider });

  const stopDragging = dragPriceLines({
    place,
    series,
    getLines: listDraggableLines,
    getHeight: labelAtEdges(series, () => orderLines.lines.values(), getCovered),
    onMove(line) {
      isDragging = true;
      const title = getTranslate()('watchlist.chart.dragOrder');
      line.applyOptions({ title, lineStyle: LineStyle.Solid });
    },
    onEnd: drop,
  });

  return {
    set: (
      newOrders: readonly BrokerOrder[],
      position: BrokerPosition | undefined,
      newEdit: OrderEditRequest | null,
    ): void => {
      edited = newEdit;
      orders = new Map(newOrders.map((order) => [order.orderId, order]));
      if (!isDragging) draw();
      const isHeld = position && position.position !== 0 && position.averageCost;
      positionLine.set(
        new Map(isHeld ? [['position', describePosition(position, getTranslate())]] : []),
      );
    },
    remove: stopDragging,
  };
}
