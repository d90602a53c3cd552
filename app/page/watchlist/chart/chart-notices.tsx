import { useI18n } from '../../foundation/i18n';
import { EmptyState, Spinner } from '../../foundation/ui';
import type { ComparisonState } from '../desk/states';

/** Stands in place of a chart that has nothing to show yet. */
export function ChartWaiting({
  symbol,
  loading,
  unsupported,
}: {
  symbol: string;
  loading: boolean;
  unsupported: boolean;
}) {
  const { t } = useI18n();
  const title = unsupported
    ? t('watchlist.chart.unsupported', { symbol })
    : symbol
      ? t('watchlist.chart.waitingLiveData', { symbol })
      : t('watchlist.chart.empty');
  return (
    <div className="absolute inset-0 z-10 grid place-items-center bg-card">
      {loading ? (
        <Spinner label={t('watchlist.chart.loading')} />
      ) : (
        <EmptyState title={title}>
          {symbol &&
            t(unsupported ? 'watchlist.chart.usMarketOnly' : 'watchlist.chart.checkSymbol')}
        </EmptyState>
      )}
    </div>
  );
}

/** What keeps the compared symbol from the chart. */
export function ComparisonStatus({ comparison }: { comparison: ComparisonState }) {
  const { t } = useI18n();
  const { symbol, color, isLoading, error } = comparison;
  if (!isLoading && !error) return null;
  return (
    <p
      role="status"
      style={{ color: error ? undefined : color }}
      className="pointer-events-none! lang-text text-sm text-loss"
    >
      {error ?? t('watchlist.chart.loadingComparison', { symbol: symbol ?? '' })}
    </p>
  );
}
