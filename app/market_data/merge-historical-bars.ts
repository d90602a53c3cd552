import { barSizeToSeconds } from '../shared/bar-sizes';
import type {
  HistoricalBarsCache,
  HistoricalBarsPayload,
  ProviderBarsPayload,
} from '../shared/historical-bars';
import type { MarketBar } from '../shared/market-bars';
import type { MarketDataProviderId } from '../shared/market-data-providers';
import { etDateOf } from '../shared/market-time';
import { addProviderDetails } from './historical-payloads';
import type { MarketDataProvider } from './types';

export interface ProviderReply {
  provider: MarketDataProvider;
  payload: ProviderBarsPayload;
}

type DateList = Extract<keyof HistoricalBarsCache, `${string}Dates`>;

function unique(texts: string[]): string[] {
  return [...new Set(texts)].filter(Boolean);
}

/** Drops replies with another bar size than the first. Providers may return a fallback size. */
function keepOneBarSize(replies: ProviderReply[]): ProviderReply[] {
  const secondsOf = ({ payload }: ProviderReply) => barSizeToSeconds(payload.request['barSize']);
  return replies.filter((reply) => secondsOf(reply) === secondsOf(replies[0]!));
}

/** Returns the missing days if the provider has lost the prices of all of them, otherwise null. */
export function findLostDates({ cache }: ProviderBarsPayload): string[] | null {
  const { lostDates = [], missingDates = [], unresolvedDates = [] } = cache;
  const lacksOthers = missingDates.length > 0 || unresolvedDates.length > lostDates.length;
  return lostDates.length === 0 || lacksOthers ? null : lostDates;
}

export function keepDates(payload: ProviderBarsPayload, dates: string[]): ProviderBarsPayload {
  const data = payload.data.filter(({ date }) => dates.includes(etDateOf(date) ?? ''));
  return { ...payload, data, count: data.length };
}

function mergeBars(payloads: ProviderBarsPayload[]): MarketBar[] {
  if (payloads.length === 1) return payloads[0]!.data;
  const bars = new Map<string, MarketBar>();
  for (const { data } of payloads) for (const bar of data) bars.set(bar.date, bar);
  // All dates are ISO strings in UTC with milliseconds, so they sort chronologically.
  return [...bars.values()].sort((a, b) => (a.date < b.date ? -1 : 1));
}

function tradingDatesOf(bars: MarketBar[]): string[] {
  // New York's UTC offset is whole hours, so all bars of a UTC hour have the same ET date.
  const hours = new Set(bars.map((bar) => bar.date.slice(0, 13)));
  return [...hours].map((hour) => etDateOf(`${hour}:00:00.000Z`) ?? '');
}

/**
 * Merges partial replies. Where two providers have the same bar, the later one in the chain wins.
 */
export function mergeReplies(
  replies: [ProviderReply, ...ProviderReply[]],
  fallbackChain: MarketDataProviderId[],
): HistoricalBarsPayload {
  const merged = keepOneBarSize(replies);
  const payloads = merged.map(({ payload }) => payload);
  const last = merged.at(-1)!;
  const data = mergeBars(payloads);

  const collect = (list: DateList) =>
    unique(payloads.flatMap(({ cache }) => cache[list] ?? [])).sort();
  const dates = {
    cachedDates: collect('cachedDates'),
    fetchedDates: collect('fetchedDates'),
    cacheMissDates: collect('cacheMissDates'),
    skippedDates: collect('skippedDates'),
  };
  const covered = unique([...dates.cachedDates, ...dates.fetchedDates, ...tradingDatesOf(data)]);
  const missingDates = unique([...collect('missingDates'), ...collect('unresolvedDates')])
    .filter((date) => !covered.includes(date))
    .sort();

  return {
    ...addProviderDetails(last.provider, last.payload, fallbackChain),
    success: true,
    data,
    count: data.length,
    provider: merged.map(({ provider }) => provider.id).join('+'),
    providerLabel: merged.map(({ provider }) => provider.label).join(' + '),
    cache: {
      ...last.payload.cache,
      ...dates,
      hits: dates.cachedDates.length,
      fetched: dates.fetchedDates.length,
      misses: missingDates.length,
      errors: missingDates.length,
      missingDates,
      unresolvedDates: collect('unresolvedDates').filter((date) => missingDates.includes(date)),
      lostDates: collect('lostDates').filter((date) => missingDates.includes(date)),
    },
    coverage: {
      ...last.payload.coverage,
      firstBar: data[0]?.date ?? null,
      lastBar: data.at(-1)?.date ?? null,
      daysReturned: covered.length,
    },
    warnings: missingDates.length > 0 ? unique(payloads.flatMap(({ warnings }) => warnings)) : [],
  };
}
