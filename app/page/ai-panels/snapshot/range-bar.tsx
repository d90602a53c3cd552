/*
 * Draws a price range as a track whose filled part ends in a dot at the current price, with the
 * low and the high printed below. One helper decides whether the three figures belong together. If
 * they don't, the track stays empty and both ends show the absent figure.
 */
import { clamp } from '../../../shared/clamp';
import { absentFigure, formatFixed, isFigure, type Figure } from '../../foundation/format';

interface RangeBarProps {
  label: string;
  low: Figure;
  high: Figure;
  current: Figure;
}

/** Null if the price is more than a range's width outside: then range and price don't match. */
function placeInRange({ low, high, current }: RangeBarProps) {
  // Requiring the high to be above the low also keeps the division below from being one by zero.
  if (!isFigure(low) || !isFigure(high) || !isFigure(current) || high <= low) return null;
  // 0 is the low and 1 the high. With 90 to 110, a price of 105 gives 0.75.
  const share = (current - low) / (high - low);
  if (share < -1 || share > 2) return null;
  return { low, high, offset: `${clamp(share, 0, 1) * 100}%` };
}

/** A price range with a marker at the current price. */
export function RangeBar(props: RangeBarProps) {
  const place = placeInRange(props);
  return (
    <div role="group" aria-label={props.label} className="flex flex-col gap-1.5 pt-1">
      <div className="relative h-1.5 rounded-full bg-track">
        {place && (
          <div
            style={{ width: place.offset }}
            className="relative h-full rounded-full bg-linear-to-r from-gain/15 to-gain/70"
          >
            <span className="absolute top-1/2 -right-1.5 size-3 -translate-y-1/2 rounded-full border-2 border-card bg-gain" />
          </div>
        )}
      </div>
      <div className="grid grid-cols-[1fr_auto_1fr] items-baseline text-sm text-soft">
        <span className="figure">{place ? formatFixed(place.low) : absentFigure}</span>
        <span className="lang-text text-xs text-muted">{props.label}</span>
        <span className="figure text-right">{place ? formatFixed(place.high) : absentFigure}</span>
      </div>
    </div>
  );
}
