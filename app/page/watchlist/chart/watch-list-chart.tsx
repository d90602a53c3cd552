/*
 * Puts together the chart of one symbol: the canvas, the toolbar and figures above it, the notices
 * for missing bars and the dialog for a note. Market data and orders come in as props, while the
 * drawings and the selected tool live in `useDrawings`. A press on the canvas goes to that hook,
 * whose new state comes back to the canvas as `drawn`. The time under the pointer takes a separate
 * path, through a small store to the readout. Changes to orders are only reported to the parent.
 */
import { X } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import type { BrokerOrder, BrokerPosition } from '../../../shared/broker-records';
import type { MarketBar } from '../../../shared/market-bars';
import type { PriceChartType } from '../../foundation/charts';
import { useI18n } from '../../foundation/i18n';
import { createStore } from '../../foundation/store';
import { Button, classNames } from '../../foundation/ui';
import { DrawingToolbar, type OrderEditRequest } from '../../trading';
import type { ChartProblem, ComparisonState } from '../desk/states';
import type { AiChartAnnotation, ChartHoverData, VisibleChartBar } from '../types';
import { ChartCanvas } from './chart-canvas';
import { ChartWaiting, ComparisonStatus, HistoryMissing } from './chart-notices';
import { HoverReadout } from './hover-readout';
import { NoteDialog } from './note-dialog';
import { useDrawings } from './use-drawings';

/**
 * A dragged order changes nothing here by itself: the parent gets `onOrderEdit` and shows the new
 * price by passing it back as `editedOrder`.
 */
interface WatchListChartProps {
  /** Fixed for the lifetime of the component; empty while nothing is selected. */
  symbol: string;
  /**
   * Oldest first. The VWAP is summed from the first bar on, and the end of the list counts as the
   * newest.
   */
  data: readonly MarketBar[];
  /**
   * Matters only while there are no bars; once there are some, they are shown regardless.
   */
  loading: boolean;
  /** Why bars are missing. */
  problem?: ChartProblem | null;
  barSize: string;
  chartType: PriceChartType;
  /**
   * Null also means that the symbol may be unknown, which changes the notice on an empty chart.
   */
  previousClose: number | null;
  comparison: ComparisonState;
  /** Only those of the symbol, like the position. */
  activeOrders: readonly BrokerOrder[];
  position: BrokerPosition | undefined;
  /** The price change of an order that hasn't been sent yet. */
  editedOrder: OrderEditRequest | null;
  /**
   * Drawn together with the user's drawings but owned by the parent, so the toolbar's clear button
   * leaves them alone and they have their own button.
   */
  externalAnnotations: readonly AiChartAnnotation[];
  onClearExternalAnnotations: () => void;
  /** Called when the user has dragged an order to another price. */
  onOrderEdit: (request: OrderEditRequest) => void;
  /**
   * Gets null once the pointer has left the chart.
   */
  onHoverDataChange: (bar: ChartHoverData | null) => void;
  onVisibleBarsChange: (bars: VisibleChartBar[]) => void;
}

/** The live chart of a symbol's day, with its orders, drawings and the figures of each bar. */
export function WatchListChart({
  symbol,
  data,
  loading,
  problem = null,
  barSize,
  chartType,
  previousClose,
  comparison,
  activeOrders,
  position,
  editedOrder,
  externalAnnotations: annotations,
  onClearExternalAnnotations,
  onOrderEdit,
  onHoverDataChange,
  onVisibleBarsChange,
}: WatchListChartProps) {
  const { t } = useI18n();
  // Reads the stored drawings only in its initial state. With another symbol in the same instance,
  // the old drawings would stay, so the parent has to use the symbol as key.
  const drawing = useDrawings(symbol);
  const { tool, drawings, trendlineStart } = drawing;
  // Keeps the same object until one of its parts changes, so a render for a new bar doesn't look
  // like a change of the drawings.
  const drawn = useMemo(
    () => ({ drawings, trendlineStart, annotations }),
    [drawings, trendlineStart, annotations],
  );

  // Created once per instance and never replaced. Moving the pointer sets the store instead of
  // React state, so it doesn't render this component and its canvas again.
  const [pointer] = useState(() => createStore({ time: null as number | null }));
  // The canvas asks for the children when it needs them, since buttons and notices come and go.
  // Before the first mount there is no element, and the answer is an empty list.
  const overlay = useRef<HTMLDivElement>(null);
  const hasData = data.length > 0;
  // The overlay lets the pointer through to the chart except on its own children. A failed history
  // is noted there only beside existing bars, because `ChartWaiting` gets the problem when there
  // are none. An unfinished trendline already counts as a drawing, so it can be cleared. The
  // dialog is open exactly while a note has a point, and closing it writes null, which drops that
  // point.
  return (
    <div className={classNames('relative h-full', tool && 'cursor-crosshair')}>
      <ChartCanvas
        type={chartType}
        barSize={barSize}
        data={data}
        comparison={comparison}
        orders={activeOrders}
        position={position}
        editedOrder={editedOrder}
        drawn={drawn}
        isDrawing={() => tool !== null}
        onPress={drawing.press}
        onOrderEdit={onOrderEdit}
        getOverlays={() => overlay.current?.children ?? []}
        onHover={(time) => pointer.set({ time })}
        onVisibleBars={onVisibleBarsChange}
      />
      {/* In the free space above the prices, beside the price scale. */}
      <div
        ref={overlay}
        dir="ltr"
        className="pointer-events-none absolute top-2 right-18 left-2 z-10 flex flex-wrap items-center gap-x-3 gap-y-1 *:pointer-events-auto"
      >
        <DrawingToolbar
          activeTool={tool}
          hasDrawings={drawings.length > 0 || trendlineStart !== null}
          hasPendingTrendline={trendlineStart !== null}
          disabled={!hasData}
          onToolChange={drawing.chooseTool}
          onClearDrawings={drawing.clear}
        />
        {annotations.length > 0 && (
          <Button
            size="small"
            title={t('watchlist.chart.removeAiLevels')}
            aria-label={t('watchlist.chart.removeAiLevels')}
            icon={<X size={12} />}
            onClick={onClearExternalAnnotations}
          >
            {t('watchlist.chart.aiLevels')}
          </Button>
        )}
        <HoverReadout
          pointer={pointer}
          data={data}
          previousClose={previousClose}
          comparison={comparison}
          onHoverDataChange={onHoverDataChange}
        />
        {hasData && problem === 'failed' && <HistoryMissing symbol={symbol} />}
        {hasData && <ComparisonStatus comparison={comparison} />}
      </div>
      {!hasData && (
        <ChartWaiting
          symbol={symbol}
          loading={loading}
          problem={problem}
          isKnown={previousClose !== null}
        />
      )}
      {drawing.notePoint && (
        <NoteDialog onAdd={drawing.writeNote} onClose={() => drawing.writeNote(null)} />
      )}
    </div>
  );
}
