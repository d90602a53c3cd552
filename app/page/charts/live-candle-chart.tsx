/*
 * Ties a chart canvas, which draws outside React, to a component's props. One effect creates the
 * canvas and removes it again, and two later ones pass it the bars and the levels. The canvas
 * takes its options only at creation, so a change of them or of the symbol builds a new one, which
 * the later effects then fill. In return, the canvas reports the bar under the crosshair, the
 * component's only state, for the legend.
 */
import { useEffect, useRef, useState } from 'react';
import type { MarketBar } from '../../shared/market-bars';
import { etTimeOf } from '../../shared/market-time';
import { formatInteger, formatMoney } from '../foundation/format';
import { bilingualStrings, useI18n } from '../foundation/i18n';
import { Spinner } from '../foundation/ui';
import { createCandleCanvas, type CandleCanvas, type LevelLine } from './candle-canvas';

export type { LevelLine };

const chartStrings = bilingualStrings({
  loading: ['Loading chart...', 'טוען גרף...'],
  noSymbol: ['Click on a symbol to view its live chart', 'לחצו על סימול כדי לראות את הגרף החי שלו'],
  waiting: ['Waiting for live data for ', 'ממתין לנתונים חיים עבור '],
});

/**
 * One shared array, since a new one on each render would count as a change and set the levels
 * again each time.
 */
const noLevels: LevelLine[] = [];

/**
 * Ignores the pointer, so that the crosshair still follows the mouse beneath it. Of a time such as
 * 09:35:20, eight characters keep the seconds and five drop them.
 */
function Legend({ bar, showsSeconds }: { bar: MarketBar; showsSeconds: boolean }) {
  return (
    <p className="figure pointer-events-none absolute top-2 left-3 z-10 flex gap-3 rounded-xs bg-card/80 px-1.5 text-xs text-soft">
      <span>{etTimeOf(bar.date)?.slice(0, showsSeconds ? 8 : 5)} ET</span>
      <span>O: {formatMoney(bar.open)}</span>
      <span className="text-gain">H: {formatMoney(bar.high)}</span>
      <span className="text-loss">L: {formatMoney(bar.low)}</span>
      <span className={bar.close >= bar.open ? 'text-gain' : 'text-loss'}>
        C: {formatMoney(bar.close)}
      </span>
      <span>V: {formatInteger(bar.volume || 0)}</span>
    </p>
  );
}

interface LiveCandleChartProps {
  /**
   * Each new array replaces all the bars and fits them to the width again, which undoes a zoom.
   * Pass the same array while the bars are unchanged.
   */
  data: MarketBar[];
  symbol: string;
  loading: boolean;
  barSize: string;
  /** In pixels. Defaults to the parent's height. */
  height?: number;
  showVwap?: boolean;
  showVolume?: boolean;
  levelLines?: LevelLine[];
}

/** A compact candle chart of one symbol, with VWAP, volume and horizontal levels. */
export function LiveCandleChart({
  data,
  symbol,
  loading,
  barSize,
  height,
  showVwap = true,
  showVolume = true,
  levelLines = noLevels,
}: LiveCandleChartProps) {
  const strings = chartStrings(useI18n().language);
  const place = useRef<HTMLDivElement>(null);
  const canvas = useRef<CandleCanvas>(null);
  const [hovered, setHovered] = useState<MarketBar | null>(null);
  // True for `5 secs`, false for `1 min`.
  const showsSeconds = /sec/i.test(barSize);

  useEffect(() => {
    // The element exists by now: effects run after it is in the page, and it is rendered even
    // while the overlay covers it.
    const created = createCandleCanvas(place.current!, {
      showsSeconds,
      showVwap,
      showVolume,
      onHover: setHovered,
    });
    canvas.current = created;
    // Removal also reports a hover of null, so the legend can't keep showing a bar of the chart
    // that is gone.
    return created.remove;
  }, [symbol, showsSeconds, showVwap, showVolume]);

  // Both also run for each new canvas.
  useEffect(
    () => canvas.current?.setBars(data),
    [data, symbol, showsSeconds, showVwap, showVolume],
  );
  useEffect(
    () => canvas.current?.setLevels(levelLines),
    [levelLines, symbol, showsSeconds, showVwap, showVolume],
  );

  const emptyText = symbol ? `${strings.waiting}${symbol}...` : strings.noSymbol;
  return (
    <div dir="ltr" className="relative" style={{ height: height ?? '100%' }}>
      <div ref={place} className="absolute inset-0" />
      {hovered && <Legend bar={hovered} showsSeconds={showsSeconds} />}
      {(loading || !symbol || data.length === 0) && (
        <div className="absolute inset-0 z-10 grid place-items-center bg-card/70 text-muted">
          {loading ? <Spinner label={strings.loading} /> : <p className="lang-text">{emptyText}</p>}
        </div>
      )}
    </div>
  );
}
