/*
 * Renders the strip with a symbol's name, load status and main price figures. The component holds
 * no state: quote, loading and error come from the parent, and Retry only calls back to it.
 * Missing figures become a placeholder, so the layout stays the same with a null quote.
 */
import { ArrowUpRight } from 'lucide-react';
import { MARKET_TIME_ZONE } from '../../../../shared/market-time';
import {
  absentFigure,
  formatCompact,
  formatFixed,
  formatMoney,
  formatSignedPercent,
  isFigure,
  type CompactStep,
} from '../../../foundation/format';
import { Button, classNames, ExternalLink } from '../../../foundation/ui';
import { formatInstant } from '../parts/formatters';
import { Caption } from '../parts/tab-panel';
import type { ResearchQuote } from '../types';

const YAHOO_QUOTE_URL = 'https://finance.yahoo.com/quote/';

/**
 * Largest threshold first. Each step gives the divisor, the number of decimals and the suffix.
 */
const volumeSteps: readonly CompactStep[] = [
  [1_000_000_000, 1, 'B'],
  [1_000_000, 1, 'M'],
  [1_000, 1, 'K'],
];

/**
 * Returns the text and the colour class together, so that the result can be spread into
 * `QuoteFigure` and the sign and colour can't disagree.
 */
function describeChange(quote: ResearchQuote | null) {
  // Covers a null quote as well as a quote without a change, and lets the code below use `change`
  // as a number.
  if (!isFigure(quote?.change)) return { value: absentFigure, className: 'text-muted' };
  const { change, changePercent } = quote;
  // Only the plus is added here, since a negative number brings its own minus. A change of 0
  // counts as a gain: it gets the plus and the gain colour.
  return {
    value: `${change >= 0 ? '+' : ''}${formatFixed(change)} (${formatSignedPercent(changePercent)})`,
    className: change >= 0 ? 'text-gain' : 'text-loss',
  };
}

function QuoteFigure(props: { label: string; value: string; className?: string }) {
  return (
    <div>
      <Caption>{props.label}</Caption>
      <p className={classNames('text-xl font-semibold figure', props.className)}>{props.value}</p>
    </div>
  );
}

interface ResearchQuoteHeaderProps {
  symbol: string;
  quote: ResearchQuote | null;
  loading: boolean;
  error: string | null;
  onRetry: () => void;
}

export function ResearchQuoteHeader(props: ResearchQuoteHeaderProps) {
  const { symbol, quote, loading, error, onRetry } = props;
  // The order sets the priority: during a retry the loading text hides the old error, and an error
  // hides the time of a quote that is still shown.
  function renderStatus() {
    if (loading) return 'Loading latest snapshot…';
    if (error) return <span className="text-loss">{error}</span>;
    if (!quote) return null;
    // The text below ends in a fixed `ET`, so the time must be formatted in the market's zone and
    // not in the user's.
    const time = formatInstant(quote.lastUpdate, { timeZone: MARKET_TIME_ZONE }, 'en-US');
    return `Snapshot as of ${time} ET`;
  }

  return (
    <section
      aria-label="Quote"
      className="flex flex-wrap items-center justify-between gap-x-8 gap-y-3 rounded-md border border-line bg-card px-4 py-3 shadow-card"
    >
      <div className="min-w-0 flex-1 basis-64">
        <div className="flex items-baseline gap-3">
          <h2 className="truncate text-2xl font-semibold">{symbol}</h2>
          <ExternalLink
            href={YAHOO_QUOTE_URL + encodeURIComponent(symbol)}
            className="inline-flex items-center gap-0.5 text-sm text-info"
          >
            Yahoo <ArrowUpRight size={13} />
          </ExternalLink>
          {error && !loading && (
            <Button size="small" onClick={onRetry}>
              Retry
            </Button>
          )}
        </div>
        <p role="status" className="min-h-4.5 text-sm wrap-anywhere text-muted">
          {renderStatus()}
        </p>
      </div>
      <div className="flex flex-wrap gap-x-8 gap-y-2">
        <QuoteFigure label="Last" value={formatMoney(quote?.lastPrice)} />
        <QuoteFigure label="Change" {...describeChange(quote)} />
        <QuoteFigure
          label="Volume"
          value={isFigure(quote?.volume) ? formatCompact(quote.volume, volumeSteps) : absentFigure}
        />
        <QuoteFigure label="Prev Close" value={formatMoney(quote?.previousClose)} />
      </div>
    </section>
  );
}
