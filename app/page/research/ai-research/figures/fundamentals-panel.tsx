import { Building2 } from 'lucide-react';
import type { ResearchSnapshot } from '../../../../shared/research-snapshots';
import { Notice } from '../../../foundation/ui';
import { formatInstant, joinFacts } from '../parts/formatters';
import { Placeholder, RefreshButton, TabPanel, Tags } from '../parts/tab-panel';
import type { FundamentalsAugmentation, ResearchQuote } from '../types';
import {
  BalanceSheetTiles,
  MarketTiles,
  QuarterTiles,
  sourceLabelOf,
  ValuationTiles,
} from './fundamentals-tiles';
import { NoQuarterNote } from './no-quarter-note';

type FiguresProps = Pick<FundamentalsPanelProps, 'quote' | 'ibAug'> & {
  snapshot: ResearchSnapshot;
};

function Figures(props: FiguresProps) {
  const { ibAug, quote } = props;
  const { company, fundamentals, cache } = props.snapshot;
  const market = props.snapshot.market.snapshot;
  const classification = [market.sector, market.industry || company.sicDescription];
  return (
    <>
      {classification.some(Boolean) && <Tags tags={[...classification, company.exchanges[0]]} />}
      <div className="grid grid-cols-2 gap-2 lg:grid-cols-5">
        <MarketTiles
          market={market}
          quote={quote}
          ibAug={ibAug}
          sharesOutstanding={fundamentals?.balanceSheet.sharesOutstanding.latest?.value}
        />
        {ibAug && <ValuationTiles ibAug={ibAug} />}
      </div>
      {fundamentals &&
        (fundamentals.latestQuarter.periodEnd ? (
          <QuarterTiles quarter={fundamentals.latestQuarter} />
        ) : (
          <NoQuarterNote />
        ))}
      {fundamentals?.balanceSheet.periodEnd && (
        <BalanceSheetTiles sheet={fundamentals.balanceSheet} />
      )}
      <footer className="text-sm text-muted">
        {joinFacts(
          'SEC EDGAR',
          cache.sec?.updatedAt && `updated ${formatInstant(cache.sec.updatedAt)}`,
          cache.sec?.fromCache && 'cache',
          ibAug && `${sourceLabelOf(ibAug)} augmentation @ ${formatInstant(ibAug.fetchedAt)}`,
        )}
      </footer>
    </>
  );
}

interface FundamentalsPanelProps {
  symbol: string;
  quote: ResearchQuote | null;
  snapshot: ResearchSnapshot | null;
  ibAug: FundamentalsAugmentation | null;
  loading: boolean;
  error: string | null;
  warning: string | null;
  onRefresh: () => void;
}

export function FundamentalsPanel(props: FundamentalsPanelProps) {
  const { symbol, quote, snapshot, ibAug, loading, error, warning, onRefresh } = props;
  return (
    <TabPanel
      icon={Building2}
      title="Fundamentals"
      subtitle={snapshot?.company.name || `${symbol} — fundamentals`}
      actions={<RefreshButton loading={loading} onRefresh={onRefresh} />}
    >
      <Notice tone={error ? 'loss' : 'warn'}>{error ?? warning}</Notice>
      {snapshot && <Figures snapshot={snapshot} quote={quote} ibAug={ibAug} />}
      {!snapshot && (loading || !error) && (
        <Placeholder loading={loading}>
          {loading
            ? 'Fetching fundamentals from SEC EDGAR…'
            : 'Click Refresh to load fundamentals from SEC EDGAR.'}
        </Placeholder>
      )}
    </TabPanel>
  );
}
