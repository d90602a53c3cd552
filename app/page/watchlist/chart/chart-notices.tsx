import { useI18n } from '../../foundation/i18n';
import { EmptyState, Spinner } from '../../foundation/ui';
import type { ChartProblem, ComparisonState } from '../desk/states';

const problemTexts = {
  unsupported: ['watchlist.chart.unsupported', 'watchlist.chart.usMarketOnly'],
  'python-missing': ['layout.pythonMissing.title', 'layout.pythonMissing.advice'],
  failed: ['watchlist.chart.loadFailed', 'watchlist.chart.triesAgain'],
  same: ['watchlist.compareWithAnother', 'watchlist.compareWithAnother'],
} as const;
const waitingTexts = ['watchlist.chart.waitingLiveData', 'watchlist.chart.checkSymbol'] as const;
const quietTexts = ['watchlist.chart.waitingLiveData', 'watchlist.chart.notTradedYet'] as const;

/** Covers the chart while it has no bars. */
export function ChartWaiting({
  symbol,
  loading,
  problem,
  isKnown,
}: {
  symbol: string;
  loading: boolean;
  problem: ChartProblem | null;
  /** Whether the symbol has a previous close, so that it exists. */
  isKnown: boolean;
}) {
  const { t } = useI18n();
  const waiting = isKnown ? quietTexts : waitingTexts;
  const [title, advice] = problem ? problemTexts[problem] : waiting;
  return (
    <div className="absolute inset-0 z-10 grid place-items-center bg-card">
      {loading ? (
        <Spinner label={t('watchlist.chart.loading')} />
      ) : (
        <EmptyState title={symbol ? t(title, { symbol }) : t('watchlist.chart.empty')}>
          {symbol && t(advice)}
        </EmptyState>
      )}
    </div>
  );
}

/**
 * Warns that the history failed to load: the chart and the figures computed from it cover live bars
 * only.
 */
export function HistoryMissing({ symbol }: { symbol: string }) {
  const { t } = useI18n();
  return (
    <p role="status" className="pointer-events-none! lang-text text-sm text-loss">
      {t('watchlist.chart.loadFailed', { symbol })}
    </p>
  );
}

/** Shows that the comparison is loading, or why its line is missing. */
export function ComparisonStatus({ comparison }: { comparison: ComparisonState }) {
  const { t } = useI18n();
  const { symbol, color, isLoading, problem, bars } = comparison;
  if (!problem && (!symbol || bars.length > 0)) return null;
  const waiting = isLoading ? 'watchlist.chart.loadingComparison' : waitingTexts[0];
  return (
    <p
      role="status"
      style={{ color: problem ? undefined : color }}
      className="pointer-events-none! lang-text text-sm text-loss"
    >
      {t(problem ? problemTexts[problem][0] : waiting, { symbol: symbol ?? '' })}
    </p>
  );
}
