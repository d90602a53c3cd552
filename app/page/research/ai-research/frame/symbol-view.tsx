/*
 * Connects one symbol's research stores to the quote header and the tabs. The company store is
 * read here and passed down as plain props, while the briefing and news stores go to their panels
 * whole. The selected tab belongs to the parent; this component only reports a choice through
 * `onSelectTab`. Refresh and retry buttons call the company's load methods, whose results come
 * back through the store.
 */
import { useStore } from '../../../foundation/store';
import { Tabs, type Tab } from '../../../foundation/ui';
import { AnalystTargetsPanel } from '../analyst-targets/analyst-targets-panel';
import { ResearchBriefingPanel } from '../briefing/briefing-panel';
import { EarningsTimelinePanel } from '../figures/earnings-timeline-panel';
import { FundamentalsPanel } from '../figures/fundamentals-panel';
import { SecFilingsPanel } from '../figures/sec-filings-panel';
import { NewsCatalystPanel } from '../news/news-catalyst-panel';
import type { XSetup } from '../news/use-x-setup';
import { joinFacts } from '../parts/formatters';
import type { ResearchChoices } from '../state/choices';
import { adjustForSplit } from '../state/split';
import type { SymbolResearch } from '../state/symbol-research';
import type { ResearchTabId } from '../types';
import { OverviewTab } from './overview-tab';
import { ResearchQuoteHeader } from './quote-header';

interface SymbolViewProps {
  research: SymbolResearch;
  choices: ResearchChoices;
  xSetup: XSetup;
  tab: ResearchTabId;
  onSelectTab: (tab: ResearchTabId) => void;
}

/** The quote and the tabs of the selected symbol. */
export function SymbolView({ research, choices, xSetup, tab, onSelectTab }: SymbolViewProps) {
  const { symbol, company, briefing, news } = research;
  // Subscribes to the company store, so this view and the props it derives are computed anew when
  // the data changes.
  const data = useStore(company.store);
  const { series, quote, augmentation } = data;
  // The panels below get this adjusted snapshot, but the overview tab gets `data` and so reads the
  // snapshot as loaded. The adjustment depends on the augmentation, which has its own loading
  // flag.
  const snapshot = adjustForSplit(data.snapshot, augmentation);
  // If the snapshot has no SEC data, its first warning is the reason.
  const secFailure = snapshot && !snapshot.cache.sec ? snapshot.warnings[0] : null;
  // Shared by the Earnings and Filings tabs. A failed snapshot request takes precedence over the
  // reason found in the snapshot's warnings; if SEC data is missing without any warning, `failure`
  // ends up null.
  const filingsProps = {
    symbol,
    snapshot,
    loading: data.snapshotLoading,
    failure: data.snapshotError ?? secFailure ?? null,
  };

  // Built on each render, so the contents always carry the current props. The ids must be
  // `ResearchTabId` values, because `tab` is matched against them.
  const tabs: Tab<ResearchTabId>[] = [
    { id: 'overview', label: 'Overview', content: <OverviewTab symbol={symbol} data={data} /> },
    {
      id: 'ai',
      label: 'AI Brief',
      content: <ResearchBriefingPanel symbol={symbol} briefing={briefing} choices={choices} />,
    },
    {
      id: 'news',
      label: 'News',
      content: (
        <NewsCatalystPanel
          news={news}
          choices={choices}
          xSetup={xSetup}
          companyName={snapshot?.company.name}
        />
      ),
    },
    {
      id: 'fundamentals',
      label: 'Fundamentals',
      content: (
        <FundamentalsPanel
          symbol={symbol}
          quote={quote}
          snapshot={snapshot}
          ibAug={augmentation}
          loading={data.snapshotLoading || data.augmentationLoading}
          error={data.snapshotError}
          warning={joinFacts(data.snapshotWarning, data.augmentationWarning)}
          onRefresh={() => {
            // The Fundamentals tab combines both sources, so its refresh starts both loads,
            // without waiting for either. The Analyst Targets tab shows only the augmentation and
            // reloads just that.
            void company.loadResearchSnapshot(true);
            void company.loadResearchFundamentals(true);
          }}
        />
      ),
    },
    { id: 'earnings', label: 'Earnings', content: <EarningsTimelinePanel {...filingsProps} /> },
    { id: 'filings', label: 'Filings', content: <SecFilingsPanel {...filingsProps} /> },
    {
      id: 'targets',
      label: 'Analyst Targets',
      content: (
        <AnalystTargetsPanel
          symbol={symbol}
          currentPrice={quote?.lastPrice ?? null}
          ibAug={augmentation}
          loading={data.augmentationLoading}
          warning={data.augmentationWarning}
          onRefresh={() => void company.loadResearchFundamentals(true)}
        />
      ),
    },
  ];

  // The header counts as loading while any of the series loads, but shows only the first one's
  // error. Its retry runs `loadAll`, not just the load that failed.
  return (
    <>
      <ResearchQuoteHeader
        symbol={symbol}
        quote={quote}
        loading={series.some(({ loading }) => loading)}
        error={series[0]?.error ?? null}
        onRetry={() => void company.loadAll()}
      />
      <Tabs
        label="Research"
        tabs={tabs}
        selected={tab}
        onSelect={onSelectTab}
        className="-mt-1 gap-4"
      />
    </>
  );
}
