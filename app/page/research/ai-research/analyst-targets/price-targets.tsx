/*
 * Compares analyst targets with the current price in two ways: tiles state the distance in
 * percent, and a bar places the prices on a common scale. PriceTargets passes the same figures to
 * both. The tiles can do without a current price and then omit the percentage, whereas the bar
 * disappears if the low, the high or the current price is missing.
 */
import { clamp } from '../../../../shared/clamp';
import { isFigure, type Figure } from '../../../foundation/format';
import { classNames } from '../../../foundation/ui';
import { formatDollars, formatFixedNumber, formatTarget } from '../parts/formatters';
import { MetricTile } from '../parts/metric-tile';
import { Section } from '../parts/tab-panel';
import { targetDeltaClass } from './rating-tones';

interface PriceTargetsProps {
  low: Figure;
  median: Figure;
  mean: Figure;
  high: Figure;
  current: Figure;
}

function percentFromCurrent(value: Figure, current: Figure): number | null {
  // With a current price of 200, a target of 250 gives 25 and one of 150 gives -25. A current
  // price of 0 gives null, which avoids dividing by it.
  return isFigure(value) && current ? ((value - current) / current) * 100 : null;
}

function TargetTile(props: { label: string; target: Figure; current: Figure; isMean?: true }) {
  const percent = percentFromCurrent(props.target, props.current);
  // An unknown percentage counts as not below, so the mean tile keeps its highlight when there is
  // no current price.
  const isBelow = percent !== null && percent < 0;
  return (
    <MetricTile
      label={props.label}
      value={formatDollars(props.target)}
      positive={props.isMean && !isBelow}
      highlighted={props.isMean && !isBelow}
      sub={
        percent !== null && (
          <span className={targetDeltaClass(percent)}>
            {percent >= 0 && '+'}
            {formatFixedNumber(percent, 1)}
            {props.isMean && !isBelow ? '% upside' : '% from current'}
          </span>
        )
      }
    />
  );
}

function RangeBar({ low, median, mean, high, current }: PriceTargetsProps) {
  // These three prices define the scale. The median and the mean are optional and merely lose
  // their marks.
  if (!isFigure(low) || !isFigure(high) || !current) return null;
  // A margin of 5% keeps the outermost marks off the ends.
  const left = 0.95 * Math.min(low, current);
  // The current price takes part in both ends, so it fits even outside the analysts' range. With
  // low 80, high 150 and current 100, the scale runs from 76 to 157.5, a width of 81.5.
  const width = 1.05 * Math.max(high, current) - left;
  // With a positive current price the width is at least a tenth of that price, so this stops only
  // negative prices from giving an empty or reversed scale.
  if (width <= 0) return null;
  // On the scale from 76 to 157.5, a price of 100 lands at about 29.4%. The clamp keeps a median
  // or mean that lies outside the scale from being drawn beyond the bar.
  const placeOf = (price: number) => clamp(((price - left) / width) * 100, 0, 100);
  // Later marks are painted over earlier ones, so the current price stays visible where marks
  // coincide.
  const marks = [
    { name: 'Low', price: low, className: 'h-3 w-0.5 bg-muted' },
    { name: 'High', price: high, className: 'h-3 w-0.5 bg-muted' },
    { name: 'Median', price: median, className: 'h-4 w-0.5 bg-soft' },
    { name: 'Mean', price: mean, className: 'h-5 w-1 bg-gain' },
    { name: 'Current', price: current, className: 'h-6 w-1.5 bg-warn' },
  ];
  // The tinted band is set by its distance from both ends: low 80 and high 150 on that scale give
  // about 4.9% on the left and 9.2% on the right.
  return (
    <Section caption="Price vs. Analyst Range">
      <div className="relative my-2 h-2 rounded-full bg-track">
        <div
          className="absolute inset-y-0 bg-gain/20"
          style={{ left: `${placeOf(low)}%`, right: `${100 - placeOf(high)}%` }}
        />
        {marks.map(
          ({ name, price, className }) =>
            isFigure(price) && (
              <div
                key={name}
                title={`${name}: ${formatDollars(price)}`}
                className={classNames('absolute top-1/2 -translate-1/2 rounded-full', className)}
                style={{ left: `${placeOf(price)}%` }}
              />
            ),
        )}
      </div>
      <p className="flex justify-between text-sm text-muted tabular-nums">
        <span>Low {formatTarget(low)}</span>
        <span className="text-warn">Current {formatDollars(current)}</span>
        <span>High {formatTarget(high)}</span>
      </p>
    </Section>
  );
}

/** Analyst price targets relative to the current price, as tiles and on a bar. */
export function PriceTargets(props: PriceTargetsProps) {
  const { low, median, mean, high, current } = props;
  // Columns are created as tiles are added, so three or four tiles share the row evenly depending
  // on the median.
  return (
    <>
      <div className="grid auto-cols-fr grid-flow-col gap-2">
        <TargetTile label="Low Target" target={low} current={current} />
        {isFigure(median) && <TargetTile label="Median Target" target={median} current={current} />}
        <TargetTile label="Mean Target" target={mean} current={current} isMean />
        <TargetTile label="High Target" target={high} current={current} />
      </div>
      <RangeBar {...props} />
    </>
  );
}
