/*
 * Puts together the market page from two sources: a model computed by rules from the scanner's
 * rows and the market overview, and a story pack written by an AI agent. The model comes first,
 * and the story hook is told to wait until it has live data and the overview has been attempted.
 * Once there is a pack, its story and watch list take the place of the rule-based ones, which
 * otherwise stay. The page doesn't scan by itself but asks its parent to.
 */
import { useEffect, useEffectEvent, useMemo } from 'react';
import type { AiProviderId } from '../../../shared/ai-providers';
import { etDateOf } from '../../../shared/market-time';
import { newestPriceTime, type ScannerRow } from '../../../shared/scanner';
import { toMilliseconds } from '../../../shared/value-readers';
import { useI18n } from '../../foundation/i18n';
import { Notice } from '../../foundation/ui';
import { buildMarketIntelligence } from './model/market-intelligence';
import { formatPriceTime } from './figures';
import { loadingCopy, noDataCopy, writeCopy } from './model/regime-copy';
import { AiWatchPanel } from './panels/ai-watch-panel';
import { CapitalFlowPanel } from './panels/capital-flow-panel';
import { CrossAssetDashboard } from './panels/cross-asset-dashboard';
import { MarketHeader } from './panels/market-header';
import { MarketIndicesStrip } from './panels/market-indices-strip';
import { MarketMoversPanel } from './panels/market-movers-panel';
import { MarketOverviewPanel } from './panels/market-overview-panel';
import { CalendarPanel, WhatToWatchPanel } from './panels/outlook-panels';
import { MissingData } from './panels/missing-data';
import { ScannerHandoffBanner } from './panels/scanner-handoff-banner';
import { SectorHeatmap } from './panels/sector-heatmap';
import { SessionPulseChart } from './panels/session-pulse-chart';
import { TopOpportunities } from './panels/top-opportunities';
import { MarketStoryHero } from './story/market-story-hero';
import { overlayStory } from './story/overlay-story';
import { hasTurned } from './story/has-turned';
import { buildMarketStoryContext } from './story/story-context';
import { useMarketStory } from './story/use-market-story';
import { marketIntelStrings } from './texts/strings';
import { useMarketOverview, useNewsWire } from './use-market-feeds';

interface MarketIntelligencePageProps {
  /**
   * The model is rebuilt for each new array, so pass the same one while the rows are unchanged.
   */
  stocks: ScannerRow[];
  /** Whether a scan is running. */
  loading: boolean;
  /** Why the last scan failed. */
  error: string | null;
  /** What the last scan couldn't fetch. */
  gaps: string | null;
  /** Names the session of the rows' prices. */
  asOfLabel: string | null;
  /** The agent that writes the story. */
  aiProvider: AiProviderId;
  onOpenSymbol: (symbol: string) => void;
  onContinueToScanner: () => void;
  /** The market has opened since the last scan. */
  onNewSession: () => void;
}

/** Yahoo's prices are up to 15 minutes late. */
const MAX_LIVE_AGE_MS = 20 * 60_000;

/**
 * Allows five minutes on top of the delay: a newest price 18 minutes old is still live, one of 25
 * minutes is the last session's. Without any price time, the age is counted from 1970, so the
 * result is the last session. The clock is read during a render, so the status changes only with
 * the next one.
 */
const priceStatus = (stocks: ScannerRow[]) =>
  Date.now() - (newestPriceTime(stocks) ?? 0) < MAX_LIVE_AGE_MS ? 'live' : 'lastSession';

/**
 * Today's Market: a rule-based summary of the scanner's rows, combined with the market overview and
 * the AI story.
 */
export function MarketIntelligencePage({
  stocks,
  loading,
  error,
  gaps,
  asOfLabel,
  aiProvider,
  onOpenSymbol,
  onContinueToScanner,
  onNewSession,
}: MarketIntelligencePageProps) {
  const { language } = useI18n();
  const strings = marketIntelStrings(language);
  const { overview, overviewAttempted } = useMarketOverview();
  const wire = useNewsWire();
  // Kept between renders, so that a change in the news or the story doesn't compute the whole
  // model again.
  const model = useMemo(() => buildMarketIntelligence(stocks, overview), [stocks, overview]);
  // Readiness depends on the attempt, not on the overview itself, so a story can be written
  // without one.
  const { pack, researching, refresh } = useMarketStory({
    isReady: model.hasLiveData && overviewAttempted,
    provider: aiProvider,
    // Passed as a function, so the context is built when it is asked for and not on every render.
    buildContext: () => buildMarketStoryContext(stocks, model),
  });

  // A page left open overnight would compare yesterday's stocks with today's market.
  const rowsDate = etDateOf(newestPriceTime(stocks));
  // The dates are compared as text, which works as long as they are written with the year first:
  // `2024-12-24` is before `2024-12-25`. Rows without a price time have no date, so they never
  // count as outdated.
  const isSessionOver = rowsDate !== null && rowsDate < (etDateOf(model.pricedAt) ?? '');
  // Calls the latest `onNewSession` without making it a dependency. A parent that passes a new
  // function on each render therefore doesn't cause another scan.
  const requestScan = useEffectEvent(onNewSession);
  // Asks once when the flag turns true. While it stays true, as during the scan or after a failed
  // one, nothing is asked again; the flag must first turn false.
  useEffect(() => {
    if (isSessionOver) requestScan();
  }, [isSessionOver]);

  // The waiting state is recognized by its headline, so the model must take that text from the
  // same `loadingCopy`. When no scan is running, the loading text would announce something that
  // isn't coming, so the no-data text replaces it.
  const isHeroWaiting = model.hero.headline === loadingCopy.headline;
  const hero =
    isHeroWaiting && !loading
      ? { ...model.hero, ...writeCopy(noDataCopy, model, null) }
      : model.hero;
  // Passes null through, so that the caller can fall back to another label.
  const timeLabel = (time: number | null) =>
    time === null ? null : formatPriceTime(time, language);
  // Dates the rule-based hero: the model's own price time if it has one, else the label of the
  // scan.
  const marketLabel = timeLabel(model.pricedAt) ?? asOfLabel;
  const storyLabel = timeLabel(toMilliseconds(pack?.generatedAt));
  // Undefined if the symbol isn't among the current rows, as may happen when a later scan returns
  // others than the story was written for.
  const changeOf = (symbol: string) => stocks.find((row) => row.symbol === symbol)?.changePercent;
  // Null without a pack and also for an empty list, so that the rule-based list is shown in both
  // cases. Each item compares its symbol's change at the time of writing with the present one, to
  // mark advice that the market has overtaken.
  const storyWatch = pack?.watch.length
    ? pack.watch.map((item) => ({
        ...item,
        isOutdated: hasTurned(pack.writtenFor.changes[item.symbol], changeOf(item.symbol)),
      }))
    : null;
  // While the agent is at work, the label says that the rule-based list is about to be updated.
  const ruleWatchSource = researching ? strings.watchSourceUpdating : strings.watchSourceRule;

  // Live rows decide the header's status before `loading` does, so a new scan over existing rows
  // doesn't switch it to scanning. The hero's outdated mark compares the pack's index change with
  // that of the first index, so the order of `model.indices` matters. A refresh of the story is
  // offered only with live data, the same condition that the hook waits for.
  return (
    <div lang={language} className="@container mx-auto flex max-w-[110rem] flex-col gap-4 p-4">
      <MarketHeader
        status={model.hasLiveData ? priceStatus(stocks) : loading ? 'scanning' : 'waiting'}
        researching={researching}
      />
      <Notice>{error}</Notice>
      <Notice tone="warn">{gaps}</Notice>
      {overviewAttempted && <MissingData market={model} />}
      <div className="grid items-start gap-4 @5xl:grid-cols-[minmax(0,1fr)_320px]">
        <div className="@container flex flex-col gap-4">
          <MarketStoryHero
            hero={overlayStory(hero, pack?.story)}
            asOfLabel={pack ? storyLabel && `${strings.written} ${storyLabel}` : marketLabel}
            isOutdated={hasTurned(pack?.writtenFor.indexChange, model.indices[0]?.changePct)}
            aiStatus={researching ? 'researching' : pack ? 'ai' : 'none'}
            onRefreshAi={model.hasLiveData ? refresh : undefined}
            onExplore={onContinueToScanner}
          />
          <CrossAssetDashboard quotes={model.macro} />
          <div className="flex flex-col gap-4 empty:hidden @5xl:flex-row">
            <SectorHeatmap sectors={model.sectors} />
            {model.pulse && <SessionPulseChart pulse={model.pulse} />}
          </div>
          <MarketMoversPanel
            catalysts={pack?.catalysts ?? []}
            aiLoading={researching}
            wire={wire.items}
            wireUpdatedAt={wire.updatedAt}
            onOpenSymbol={onOpenSymbol}
          />
          <CapitalFlowPanel items={model.capitalFlow} />
          <TopOpportunities
            picks={model.opportunities}
            asOfLabel={asOfLabel}
            hasRows={model.hasLiveData}
            loading={loading}
            onOpen={onOpenSymbol}
          />
          <ScannerHandoffBanner
            count={model.liveCount}
            loading={loading}
            onContinue={onContinueToScanner}
          />
        </div>
        <div className="gap-4 space-y-4 *:break-inside-avoid @2xl:columns-2 @5xl:columns-1">
          <AiWatchPanel
            items={storyWatch ?? model.aiWatch}
            asOfLabel={storyWatch ? storyLabel : asOfLabel}
            sourceLabel={storyWatch ? strings.watchSourceAi : ruleWatchSource}
            onOpen={onOpenSymbol}
            onViewAll={onContinueToScanner}
          />
          <WhatToWatchPanel items={pack?.risks ?? []} />
          <MarketOverviewPanel breadth={model.breadth} trend={model.breadthTrend} />
          <CalendarPanel items={pack?.calendar ?? []} />
        </div>
      </div>
      <MarketIndicesStrip indices={model.indices} />
    </div>
  );
}
