import { useEffect, useRef } from 'react';
import { addAreaSeries, createMarketChart, tokenColor, type Point } from '../../foundation/charts';
import type { DayResult } from './month-calendar';

type DayNet = Pick<DayResult, 'date' | 'netPnl'>;

/** Cumulative net P&L at the end of each day. */
function addUp(daily: readonly DayNet[]): Point[] {
  let value = 0;
  return daily
    .toSorted((a, b) => a.date.localeCompare(b.date))
    .map(({ date, netPnl }) => ({ time: Date.parse(date) / 1000, value: (value += netPnl) }));
}

/** Pixels, including its margins. */
const LOGO_WIDTH = 56;

const hidden = { visible: false, labelVisible: false };

interface EquitySparklineProps {
  daily: readonly DayNet[];
  /** Pixels. */
  height?: number;
}

/** The month's cumulative P&L as a line, green or red by its last value. */
export function EquitySparkline({ daily, height = 56 }: EquitySparklineProps) {
  const place = useRef<HTMLDivElement>(null);
  const isCurve = daily.length > 1;

  useEffect(() => {
    if (!place.current || !isCurve) return;
    const chart = createMarketChart(place.current, {
      grid: { vertLines: { visible: false }, horzLines: { visible: false } },
      crosshair: { vertLine: hidden, horzLine: hidden },
      rightPriceScale: { visible: false, scaleMargins: { top: 0.08, bottom: 0.04 } },
      timeScale: { visible: false },
      handleScroll: false,
      handleScale: false,
    });
    const points = addUp(daily);
    const tone = points.at(-1)!.value >= 0 ? 'gain' : 'loss';
    addAreaSeries(chart, tone, {
      topColor: tokenColor(tone, 0.22),
      bottomColor: tokenColor(tone, 0),
      lastValueVisible: false,
      crosshairMarkerVisible: false,
    }).setData(points);
    // Keeps the line clear of the chart library's logo.
    const room = LOGO_WIDTH / (place.current.clientWidth - LOGO_WIDTH);
    const last = points.length - 1;
    chart.timeScale().setVisibleLogicalRange({ from: -last * room, to: last });
    return () => chart.remove();
  }, [daily, isCurve]);

  return isCurve ? (
    <div ref={place} style={{ height }} />
  ) : (
    <div style={{ height }} className="grid place-items-center text-sm text-muted">
      Not enough days yet
    </div>
  );
}
