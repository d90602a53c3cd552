/*
 * Loads what the research page shows about one symbol into a single store, from several requests
 * that run side by side and fill in their part as they finish. A load that can be repeated checks
 * after its request whether it is still the current one, so an outdated reply is dropped. The bars
 * give the quote, and the quote's price is compared with that of the valuation figures: if a split
 * lies between them, the figures are hidden and fetched once more.
 */
import { addDays } from '../../../../shared/calendar-dates';
import type { CompanyDescriptionReply } from '../../../../shared/company-descriptions';
import { etDateOf } from '../../../../shared/market-time';
import type { ResearchCompany, ResearchSnapshot } from '../../../../shared/research-snapshots';
import {
  apiHttp,
  fetchResearchFundamentals,
  readPastBars,
  requestErrorDetails,
  tradingApi,
} from '../../../foundation/api';
import { createLogger } from '../../../foundation/logger';
import { barsOfLastDay } from '../../../foundation/stock-analysis';
import { createStore } from '../../../foundation/store';
import { trackLatest } from '../../../foundation/track-latest';
import type { FundamentalsAugmentation, ResearchQuote, TimeframeSeries } from '../types';
import { formatDollars } from '../parts/formatters';
import { readAugmentation } from './augmentation';
import { deriveResearchQuote } from './quote';
import { isBeforeSplit } from './split';

const DESCRIPTION_TIMEOUT_MS = 60_000;

/**
 * `deriveResearchQuote` takes the series by position, so the order must stay 1D, 5D, 1M.
 * `daysBack` counts calendar days: on the Tuesday after a long weekend, 4 days back is Friday.
 */
const researchTimeframes = [
  // Long enough to include the last session after a long weekend.
  { label: '1D · 5m bars', daysBack: 4, barSize: '5 mins', isLastDayOnly: true },
  { label: '5D · 30m bars', daysBack: 5, barSize: '30 mins', isLastDayOnly: false },
  { label: '1M · 1d bars', daysBack: 30, barSize: '1 day', isLastDayOnly: false },
];

/**
 * Each symbol's store starts from this same object, so updates must replace its values and not
 * change them in place.
 */
const initialData = {
  /** One entry per item of `researchTimeframes`. */
  series: researchTimeframes.map(({ label }): TimeframeSeries => ({
    label,
    bars: null,
    loading: true,
    error: null,
  })),
  quote: null as ResearchQuote | null,
  snapshot: null as ResearchSnapshot | null,
  snapshotLoading: false,
  snapshotError: null as string | null,
  snapshotWarning: null as string | null,
  augmentation: null as FundamentalsAugmentation | null,
  augmentationLoading: false,
  augmentationWarning: null as string | null,
  description: null as string | null,
  descriptionLoading: false,
};
export type CompanyData = typeof initialData;

/**
 * A failed request becomes the `error` of the returned series instead of a rejection, so the other
 * series still load and `Promise.all` still waits for them.
 */
async function fetchSeries(
  symbol: string,
  { label, daysBack, barSize, isLastDayOnly }: (typeof researchTimeframes)[number],
): Promise<TimeframeSeries> {
  // The day in New York, not the user's: at 01:00 UTC on 7 March it is still 6 March there.
  const endDate = etDateOf(Date.now())!;
  const request = { startDate: addDays(endDate, -daysBack), endDate, barSize };
  try {
    const reply = await tradingApi.getHistoricalBarsForBacktest(symbol, request);
    const bars = readPastBars(reply);
    const shown = isLastDayOnly ? barsOfLastDay(bars) : bars;
    // Passed on for the quote, which would otherwise take an older close for that of the previous
    // day.
    const missingDates = reply.cache?.missingDates;
    return { label, bars: shown, missingDates, loading: false, error: null };
  } catch (failure) {
    const error = requestErrorDetails(failure, 'Failed to load bars');
    return { label, bars: null, loading: false, error };
  }
}

/** The bars, SEC snapshot, valuation figures and description of one symbol, with their loads. */
export function createCompanyData(symbol: string, signal: AbortSignal) {
  const store = createStore(initialData);
  // Two trackers, so that refreshing the snapshot doesn't outdate a running load of the valuation
  // figures, or the reverse.
  const nextSnapshotLoad = trackLatest(signal);
  const nextFundamentalsLoad = trackLatest(signal);

  /** Shows each series as soon as it has loaded: the daily bars can take half a minute to fail. */
  async function loadResearchBars(): Promise<void> {
    store.set({ series: initialData.series });
    const loads = researchTimeframes.map(async (row, index) => {
      const loaded = await fetchSeries(symbol, row);
      // The series finish in any order, so each one replaces its entry in the latest array. A copy
      // from before the request would undo those that finished meanwhile.
      store.set((state) => {
        const series = state.series.with(index, loaded);
        // While the 1D series is loading there is no quote, since the 5D series stands in only if
        // 1D has no bars. After that each arriving series derives it again, as the 1M bars bring
        // the previous close.
        return { series, quote: series[0]?.loading ? null : deriveResearchQuote(symbol, series) };
      });
      // The valuation figures may have arrived before there was a price to compare them with.
      await dropOldTargets();
    });
    await Promise.all(loads);
  }

  // Without a `company`, as after a failed snapshot, the request goes by the symbol alone. A
  // failure is only logged and leaves the description as it was.
  async function loadCompanyDescription(company?: ResearchCompany): Promise<void> {
    store.set({ descriptionLoading: true });
    try {
      const reply = await apiHttp.get<CompanyDescriptionReply>(
        `/api/ai/company-description/${encodeURIComponent(symbol)}`,
        {
          query: {
            companyName: company?.name,
            sicDescription: company?.sicDescription,
          },
          timeoutMs: DESCRIPTION_TIMEOUT_MS,
        },
      );
      if (reply.success) store.set({ description: reply.description });
    } catch (error) {
      // The card falls back to the SEC's industry description.
      createLogger('Research').warn('No company description:', error);
    }
    store.set({ descriptionLoading: false });
  }

  /** Shows the SEC's figures while the market's are still loading, whose reply reports failures. */
  async function loadSecFigures(isCurrent: () => boolean): Promise<void> {
    const path = `/api/research/${encodeURIComponent(symbol)}/sec-snapshot`;
    const snapshot = await apiHttp.get<ResearchSnapshot>(path).catch(() => null);
    // If the full snapshot arrived first, this one must not overwrite it.
    if (!snapshot?.fundamentals || !isCurrent() || store.get().snapshot) return;
    store.set({ snapshot });
    void loadCompanyDescription(snapshot.company);
  }

  async function loadResearchSnapshot(forceRefresh: boolean): Promise<void> {
    // Called before the first `await`, so that a later refresh outdates this load at once.
    const isCurrent = nextSnapshotLoad();
    store.set({ snapshotLoading: true, snapshotError: null, snapshotWarning: null });
    if (!store.get().snapshot) void loadSecFigures(isCurrent);
    let outcome: Partial<CompanyData>;
    try {
      const snapshot = await tradingApi.getResearchSnapshot(symbol, { forceRefresh });
      outcome = { snapshot, snapshotWarning: snapshot.warnings.join(' · ') || null };
    } catch (error) {
      // Sets only the error, so a snapshot that is already shown stays.
      outcome = { snapshotError: requestErrorDetails(error, 'Failed to load research snapshot') };
    }
    // An outdated load leaves the loading flag alone, because it now belongs to the newer load.
    if (!isCurrent()) return;
    store.set({ ...outcome, snapshotLoading: false });
    const { description, descriptionLoading } = store.get();
    // The early SEC figures may already have started the description. If they didn't, or it
    // failed, it is requested here, also on a refresh.
    if (!description && !descriptionLoading) {
      void loadCompanyDescription(outcome.snapshot?.company);
    }
  }

  // Unlike with the snapshot, a failure clears the figures shown before.
  async function loadResearchFundamentals(forceRefresh: boolean): Promise<void> {
    const isCurrent = nextFundamentalsLoad();
    store.set({ augmentationLoading: true, augmentationWarning: null });
    const outcome = await fetchResearchFundamentals(symbol, { forceRefresh })
      .then(readAugmentation)
      .catch((error: unknown) => ({
        augmentation: null,
        augmentationWarning: requestErrorDetails(error, 'Failed to load IB fundamentals'),
      }));
    if (!isCurrent()) return;
    store.set({ ...outcome, augmentationLoading: false });
    await dropOldTargets();
  }

  // `dropOldTargets` and `loadResearchFundamentals` call each other. Without this flag, replies
  // that keep the old price would be fetched without end.
  let hasRefetched = false;

  /** On a split's morning, stored targets count in the old shares, and Yahoo's may, too. */
  async function dropOldTargets(): Promise<void> {
    const { augmentation, quote } = store.get();
    // False while either price is missing, so the check runs after the bars and after the figures,
    // and whichever comes last finds the mismatch. Prices of 1000 and 100 differ by a factor of
    // 10, well above the limit of 1.5.
    if (!isBeforeSplit(augmentation, quote)) return;
    const price = formatDollars(augmentation?.price);
    const augmentationWarning = `The valuation figures are hidden: they belong to a price of ${price}.`;
    store.set({ augmentation: null, augmentationWarning });
    if (hasRefetched) return;
    hasRefetched = true;
    await loadResearchFundamentals(true);
  }

  // The first briefing waits for this promise, which includes a refetch after a split. The
  // description and the early SEC figures aren't awaited.
  const loadAll = () =>
    Promise.all([loadResearchBars(), loadResearchSnapshot(false), loadResearchFundamentals(false)]);

  return { store, loadAll, loadResearchSnapshot, loadResearchFundamentals };
}
