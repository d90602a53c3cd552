import type { MarketBar } from '../../../shared/market-bars';
import { formatEtPaddedDate, formatFixed } from '../../foundation/format';
import { formatCompactVolume } from '../../foundation/stock-analysis';

/** Returns null for fewer than two bars. */
export function summarizeBars(bars: MarketBar[]) {
  if (bars.length < 2) return null;
  const [{ open }, { close: last }] = [bars[0]!, bars.at(-1)!];
  return {
    /** Null when the first bar has no opening price. */
    changePercent: open > 0 ? ((last - open) / open) * 100 : null,
    last,
    high: Math.max(...bars.map(({ high }) => high)),
    low: Math.min(...bars.map(({ low }) => low)),
    volume: bars.reduce((sum, { volume }) => sum + (volume || 0), 0),
  };
}

const Figure = ({ label, value, color = 'text-soft' }: FigureProps) => (
  <span className="figure">
    {label} <span className={color}>{value}</span>
  </span>
);

interface FigureProps {
  label: string;
  value: string;
  color?: string;
}

interface PriceLegendProps {
  hovered: MarketBar | null;
  summary: ReturnType<typeof summarizeBars>;
  showsVolume: boolean;
}

/** Shows the bar under the crosshair, or else the whole range. */
export function PriceLegend({ hovered, summary, showsVolume }: PriceLegendProps) {
  return (
    // In a narrow card the hovered bar takes two lines; the reserved height keeps the chart in
    // place.
    <div className="flex min-h-8 flex-wrap content-start gap-x-3 text-xs text-muted @md:min-h-4">
      {hovered ? (
        <>
          <span className="figure">{formatEtPaddedDate(Date.parse(hovered.date))}</span>
          <Figure label="O" value={formatFixed(hovered.open)} />
          <Figure label="H" value={formatFixed(hovered.high)} />
          <Figure label="L" value={formatFixed(hovered.low)} />
          <Figure
            label="C"
            value={formatFixed(hovered.close)}
            color={hovered.close >= hovered.open ? 'text-gain' : 'text-loss'}
          />
          {showsVolume && <Figure label="V" value={formatCompactVolume(hovered.volume || 0)} />}
        </>
      ) : (
        summary && (
          <>
            <Figure label="Last" value={`$${formatFixed(summary.last)}`} />
            <Figure label="H" value={`$${formatFixed(summary.high)}`} />
            <Figure label="L" value={`$${formatFixed(summary.low)}`} />
            {showsVolume && <Figure label="Vol" value={formatCompactVolume(summary.volume)} />}
          </>
        )
      )}
    </div>
  );
}
