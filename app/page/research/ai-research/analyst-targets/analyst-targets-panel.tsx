/*
 * Shows what analysts say about one symbol. The panel checks whether there is a rating or a target
 * at all; if so, Opinions adds the consensus, the price targets and the recent activity, each only
 * when its own data is present. Otherwise a placeholder tells loading apart from having no data.
 * Fetching is left to the parent through onRefresh.
 */
import { Target } from 'lucide-react';
import { isFigure } from '../../../foundation/format';
import { Notice } from '../../../foundation/ui';
import { formatInstant, joinFacts } from '../parts/formatters';
import { Placeholder, RefreshButton, TabPanel } from '../parts/tab-panel';
import type { FundamentalsAugmentation } from '../types';
import { AnalystActivityTable } from './activity-table';
import { ConsensusCard } from './consensus-card';
import { PriceTargets } from './price-targets';

/**
 * The median does not count here: with a median alone, the price targets stay hidden.
 */
const hasTargets = (ibAug: FundamentalsAugmentation) =>
  [ibAug.analystTargetLow, ibAug.analystTargetMean, ibAug.analystTargetHigh].some(isFigure);

function Opinions(props: { ibAug: FundamentalsAugmentation; currentPrice: number | null }) {
  const { ibAug, currentPrice } = props;
  // The default replaces undefined but not null, and the length check below relies on having an
  // array.
  const { recentRatings = [] } = ibAug;
  // Any source other than 'yfinance' is labelled Interactive Brokers, so a further source would
  // need its own case in the footer.
  return (
    <>
      {ibAug.analystRating && <ConsensusCard rating={ibAug.analystRating} ibAug={ibAug} />}
      {hasTargets(ibAug) && (
        <PriceTargets
          low={ibAug.analystTargetLow}
          median={ibAug.analystTargetMedian}
          mean={ibAug.analystTargetMean}
          high={ibAug.analystTargetHigh}
          current={currentPrice}
        />
      )}
      {recentRatings.length > 0 && <AnalystActivityTable actions={recentRatings} />}
      <footer className="text-sm text-muted">
        {joinFacts(
          `Source: ${ibAug.source === 'yfinance' ? 'Yahoo Finance' : 'Interactive Brokers'}`,
          ibAug.fetchedAt && formatInstant(ibAug.fetchedAt),
        )}
      </footer>
    </>
  );
}

interface AnalystTargetsPanelProps {
  symbol: string;
  currentPrice: number | null;
  ibAug: FundamentalsAugmentation | null;
  loading: boolean;
  warning: string | null;
  onRefresh: () => void;
}

export function AnalystTargetsPanel(props: AnalystTargetsPanelProps) {
  const { symbol, currentPrice, ibAug, loading, warning, onRefresh } = props;
  // Opinions already on screen stay there during a refresh, because loading affects only the
  // button and the placeholder. Recent ratings alone are not enough to replace the placeholder.
  return (
    <TabPanel
      icon={Target}
      title="Analyst Targets"
      subtitle={`${symbol} — consensus price targets & rating`}
      actions={<RefreshButton loading={loading} onRefresh={onRefresh} />}
    >
      <Notice tone="warn">{warning}</Notice>
      {ibAug && (hasTargets(ibAug) || ibAug.analystRating) ? (
        <Opinions ibAug={ibAug} currentPrice={currentPrice} />
      ) : (
        <Placeholder loading={loading}>
          {loading ? 'Fetching analyst data…' : `No analyst target data available for ${symbol}.`}
        </Placeholder>
      )}
    </TabPanel>
  );
}
