/*
 * Shows the index quotes in one wrapping strip, with the change coloured and formatted here and
 * the value printed as it arrives.
 */
import { formatSignedPercent } from '../../../foundation/format';
import { changeColor, classNames, SkeletonBar } from '../../../foundation/ui';
import { useMarketTexts } from '../texts/localize';
import type { IndexQuote } from '../types';

/**
 * An empty list keeps the frame and fills it with a waiting text and a skeleton bar. The
 * untranslated label serves as the key, so it has to be unique among the quotes, and switching the
 * language does not change it.
 */
export function MarketIndicesStrip({ indices }: { indices: IndexQuote[] }) {
  const { strings, label } = useMarketTexts();
  return (
    <section
      aria-label={label('Market Indices')}
      className="flex flex-wrap items-center justify-between gap-x-6 gap-y-2 rounded-md border border-line bg-card px-4 py-3"
    >
      {indices.map((quote) => (
        <p key={quote.label} className="flex items-baseline gap-2">
          <bdi className="text-sm text-muted">{label(quote.label)}</bdi>
          <span className="figure font-semibold">{quote.value}</span>
          <span className={classNames('figure text-sm', changeColor(quote.changePct))}>
            {formatSignedPercent(quote.changePct)}
          </span>
        </p>
      ))}
      {indices.length === 0 && (
        <>
          <span className="font-medium">{label('Market Indices')}</span>
          <span className="text-sm text-muted">{strings.waitingForIndexQuotes}</span>
          <SkeletonBar className="flex-1" />
        </>
      )}
    </section>
  );
}
