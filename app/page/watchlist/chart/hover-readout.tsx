import { absentFigure, formatInteger, formatSignedPercent } from '../../foundation/format';
import { classNames } from '../../foundation/ui';
import { formatOrderPrice } from '../../trading';
import type { ChartHoverData } from '../types';

function changeColor(percent: number | null): string {
  if (percent === null) return 'text-muted';
  return percent >= 0 ? 'text-gain' : 'text-loss';
}

interface HoverReadoutProps {
  bar: ChartHoverData;
  comparison: { symbol: string | null; color: string };
}

/** A bar in figures. */
export function HoverReadout({ bar, comparison }: HoverReadoutProps) {
  const { open, high, low, close, volume, changePercent } = bar;
  const { comparisonPrice, comparisonValuePct } = bar;
  const prices = [
    ['O', open, 'text-soft'],
    ['H', high, 'text-gain'],
    ['L', low, 'text-loss'],
    ['C', close, close >= open ? 'text-gain' : 'text-loss'],
  ] as const;

  return (
    <p className="figure pointer-events-none! flex flex-wrap gap-x-2.5 text-xs text-muted">
      <span className={changeColor(changePercent)}>
        {changePercent === null ? absentFigure : formatSignedPercent(changePercent)}
      </span>
      {prices.map(([name, price, color]) => (
        <span key={name}>
          {name} <span className={color}>{formatOrderPrice(price)}</span>
        </span>
      ))}
      <span>
        V <span className="text-soft">{formatInteger(volume)}</span>
      </span>
      {comparison.symbol && comparisonPrice !== null && (
        <span
          style={{ color: comparison.color }}
          className={classNames(Number(comparisonValuePct) < 0 && 'text-loss!')}
        >
          {comparison.symbol} {formatOrderPrice(comparisonPrice)}
          {comparisonValuePct !== null && ` (${formatSignedPercent(comparisonValuePct)})`}
        </span>
      )}
    </p>
  );
}
