/*
 * Collects a symbol's loaded data into one plain object for the briefing agent. Sources that have
 * not loaded do not stop it: their parts come out null, undefined or empty, and missingData names
 * the main gaps. Lists are cut to fixed limits and reduced to chosen fields. The SEC snapshot is
 * adjusted for splits before its figures are read.
 */
import type { MarketBar } from '../../../../shared/market-bars';
import type { NewsCatalystReply } from '../../../../shared/news-catalysts';
import type { CompanyData } from '../state/company-data';
import { adjustForSplit } from '../state/split';

/**
 * Bars are kept from the end of the series, news and filings from the start, so what survives the
 * limits depends on the order in which each list arrives.
 */
const MAX_SIGNAL_BARS = 30;
const MAX_NEWS_ITEMS = 6;
const MAX_FILINGS = 8;

/**
 * Bars must run from oldest to newest, as the last close is measured against the base: a base of
 * 200 and a last close of 210 give "5.00%".
 */
function summarizeSeries(bars: MarketBar[], base: number | null | undefined): string {
  if (bars.length < 2) return 'no data';
  const { close } = bars.at(-1)!;
  // A base of 0 is treated like a missing one, which avoids dividing by zero.
  const change = base ? `${(((close - base) / base) * 100).toFixed(2)}%` : 'n/a';
  const low = Math.min(...bars.map((bar) => bar.low)).toFixed(2);
  const high = Math.max(...bars.map((bar) => bar.high)).toFixed(2);
  return `change ${change}, range $${low}-$${high}, ${bars.length} bars`;
}

/**
 * Derived from the builder's result, so a field changed there changes this type too.
 */
export type ResearchBriefingContext = ReturnType<typeof buildBriefingContext>;

/** Names of the page's data that is missing or still loading. */
function listMissingData({ quote, snapshot, augmentation }: CompanyData): string[] {
  const sources = {
    'the price and bars': quote,
    'SEC figures and filings': snapshot,
    'valuation and analyst targets': augmentation,
  };
  // An empty array adds nothing to the result, so when only the quote has loaded, the other two
  // names remain.
  return Object.entries(sources).flatMap(([name, data]) => (data ? [] : name));
}

/** The symbol's data for the agent, as far as it has loaded. */
export function buildBriefingContext(data: CompanyData, news: NewsCatalystReply | null) {
  const { quote, series, augmentation } = data;
  // Everything below reads this adjusted copy; going back to data.snapshot would bypass the split
  // adjustment.
  const snapshot = adjustForSplit(data.snapshot, augmentation);
  const fundamentals = snapshot?.fundamentals ?? null;
  const company = snapshot?.company ?? null;
  // The first series is taken as the day's: it supplies signalBars and is measured from the
  // previous close, so reordering the series would change both.
  return {
    missingData: listMissingData(data),
    symbolSnapshot: quote,
    signalBars: (series[0]?.bars ?? [])
      .slice(-MAX_SIGNAL_BARS)
      .map(({ date, open, high, low, close, volume }) => ({
        date,
        open,
        high,
        low,
        close,
        volume: volume ?? null,
      })),
    multiTimeframe: series.map(({ label, bars }, index) => ({
      timeframe: label,
      // A day's change counts from the previous close.
      summary: summarizeSeries(bars ?? [], index === 0 ? quote?.previousClose : bars?.[0]?.open),
    })),
    news: news?.items
      .slice(0, MAX_NEWS_ITEMS)
      .map(({ title, source, url, publishedAt, summary }) => ({
        title,
        source,
        url,
        publishedAt,
        summary,
      })),
    fundamentals: fundamentals && {
      latestQuarter: fundamentals.latestQuarter,
      annual: fundamentals.annual,
      balanceSheet: fundamentals.balanceSheet,
    },
    ibAugmentation: augmentation,
    recentFilings: (snapshot?.filings ?? [])
      .slice(0, MAX_FILINGS)
      .map(({ form, filingDate, reportDate, url, description }) => ({
        form,
        filingDate,
        reportDate,
        url,
        description,
      })),
    companyProfile: company && {
      name: company.name,
      sicDescription: company.sicDescription,
      exchanges: company.exchanges,
      fiscalYearEnd: company.fiscalYearEnd,
    },
  };
}
