/*
 * Shows macro quotes as a grid of label, value and change. describeQuote turns each quote into two
 * finished strings and keeps the raw move beside them, since the colour needs a number.
 */
import type { MacroQuote } from '../../../../shared/market-overview';
import { formatFixed } from '../../../foundation/format';
import { changeColor, classNames, Panel } from '../../../foundation/ui';
import { formatChange } from '../figures';
import { useMarketTexts } from '../texts/localize';

/** Formats a yield's change in basis points, and a price's in percent. */
function describeQuote({ format, value, change, changePct }: MacroQuote) {
  if (format === 'yield') {
    // The change of a yield is in percentage points, so 0.05 becomes 5 basis points. Only the plus
    // has to be added, as a negative number brings its own sign.
    const basisPoints = `${change > 0 ? '+' : ''}${formatFixed(change * 100, 1)} bps`;
    return { value: `${formatFixed(value)}%`, change: basisPoints, move: change };
  }
  // From 1000 on, decimals are dropped: 5234.6 is shown without any, 78.25 with two.
  const price = formatFixed(value, value >= 1000 ? 0 : 2);
  return { value: price, change: formatChange(changePct), move: changePct };
}

export function CrossAssetDashboard({ quotes }: { quotes: MacroQuote[] }) {
  const { label } = useMarketTexts();
  if (quotes.length === 0) return null;
  return (
    <Panel title={label('Macro')} note={label('Cross-asset dashboard')}>
      <ul className="grid grid-cols-3 gap-4 @xl:grid-cols-6">
        {quotes.map((quote) => {
          // A move of 0 is passed to changeColor as null, not as a number.
          const { value, change, move } = describeQuote(quote);
          return (
            <li key={quote.label} className="flex min-w-0 flex-col items-start">
              <span className="max-w-full truncate text-sm text-muted">{label(quote.label)}</span>
              <span className="figure text-lg font-semibold">{value}</span>
              <span className={classNames('figure text-sm', changeColor(move || null))}>
                {change}
              </span>
            </li>
          );
        })}
      </ul>
    </Panel>
  );
}
