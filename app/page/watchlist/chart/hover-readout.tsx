/*
 * Renders one bar's prices, volume and change as a line of text, with the compared symbol's price
 * if there is one. The pointer's time comes from a store and goes through `describeHover`, which
 * finds the bar with exactly that time; the result is both rendered and reported to the parent.
 * When no bar matches, the newest one is rendered instead, while the parent receives null.
 */
import { useEffect, useEffectEvent, useMemo } from 'react';
import type { MarketBar } from '../../../shared/market-bars';
import { toEpochSeconds } from '../../../shared/value-readers';
import { absentFigure, formatInteger, formatSignedPercent } from '../../foundation/format';
import { useStore, type Store } from '../../foundation/store';
import { changeColor, classNames } from '../../foundation/ui';
import { formatOrderPrice } from '../../trading';
import type { ComparisonState } from '../desk/states';
import type { ChartHoverData } from '../types';
import { describeHover } from './describe-hover';

interface BarFiguresProps {
  bar: ChartHoverData;
  comparison: Pick<ComparisonState, 'symbol' | 'color'>;
}

function BarFigures({ bar, comparison }: BarFiguresProps) {
  const { open, high, low, close, volume, changePercent } = bar;
  const { comparisonPrice, comparisonValuePct } = bar;
  // A bar that closes exactly at its open, say 10 and 10, gets the gain color.
  const prices = [
    ['O', open, 'text-soft'],
    ['H', high, 'text-gain'],
    ['L', low, 'text-loss'],
    ['C', close, close >= open ? 'text-gain' : 'text-loss'],
  ] as const;

  return (
    <p className="figure pointer-events-none! flex flex-wrap gap-x-2.5 rounded-xs bg-card/85 px-1 text-xs text-muted">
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

interface HoverReadoutProps {
  /** A separate store, since the pointer moves faster than the chart's surroundings can render. */
  pointer: Store<{ time: number | null }>;
  data: readonly MarketBar[];
  previousClose: number | null;
  comparison: ComparisonState;
  onHoverDataChange: (bar: ChartHoverData | null) => void;
}

/** Shows the figures of the bar under the pointer, or else of the newest bar. */
export function HoverReadout({
  pointer,
  data: bars,
  previousClose,
  comparison,
  onHoverDataChange,
}: HoverReadoutProps) {
  const time = useStore(pointer, (state) => state.time);
  // `describeHover` returns a new object on each call. Stable sources keep `hovered` stable too,
  // so a render with the same props reports nothing; a parent that stores the report could
  // otherwise render in a loop.
  const sources = useMemo(
    () => ({ bars, previousClose, comparison }),
    [bars, previousClose, comparison],
  );
  const hovered = useMemo(() => describeHover(time, sources), [time, sources]);
  // Calls the newest callback without being a dependency, so a new function from the parent alone
  // triggers no report.
  const report = useEffectEvent(onHoverDataChange);
  useEffect(() => report(hovered), [hovered]);

  const latest = bars.at(-1);
  // Without bars there is nothing to fall back to, and nothing is rendered.
  const bar = hovered ?? (latest ? describeHover(toEpochSeconds(latest.date), sources) : null);
  return bar && <BarFigures bar={bar} comparison={comparison} />;
}
