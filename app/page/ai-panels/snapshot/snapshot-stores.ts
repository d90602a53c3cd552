/**
 * The snapshot panel's data by symbol. Kept at module level, so that a reply which arrives after
 * the panel has unmounted is still used.
 */
import type { ResearchSnapshot } from '../../../shared/research-snapshots';
import type { StockAnalysis } from '../../../shared/stock-analysis';
import { resolveAiProviderPreference } from '../../foundation/agents';
import { fetchResearchFundamentals, tradingApi } from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';
import { createStore, type Store } from '../../foundation/store';
import { explainStreamFailure, streamStockAnalysis } from '../../foundation/streams';
import { isRecent } from '../../../shared/recency';

const FRESH_FOR_MS = 300_000;

const initialState = {
  facts: null as { cachedAt: number; snapshot: ResearchSnapshot; beta: number | null } | null,
  isLoading: false,
  hasLoadFailed: false,
  aiEntry: null as { cachedAt: number; analysis: StockAnalysis } | null,
  isAnalyzing: false,
  aiError: null as string | null,
};

const stores = new Map<string, Store<typeof initialState>>();

export function snapshotStoreOf(symbol: string): Store<typeof initialState> {
  const store = stores.get(symbol) ?? createStore(initialState);
  stores.set(symbol, store);
  return store;
}

export const isFresh = (entry: { cachedAt: number } | null, now = Date.now()) =>
  entry !== null && isRecent(entry.cachedAt, FRESH_FOR_MS, now);

/** A failure keeps the previous data. If only the fundamentals fail, just the beta is missing. */
export async function loadSnapshot(symbol: string, forceRefresh: boolean): Promise<void> {
  const store = snapshotStoreOf(symbol);
  if (store.get().isLoading || (!forceRefresh && isFresh(store.get().facts))) return;
  store.set({ isLoading: true, hasLoadFailed: false });
  const [snapshot, fundamentals] = await Promise.allSettled([
    tradingApi.getResearchSnapshot(symbol, { forceRefresh }),
    fetchResearchFundamentals(symbol, { forceRefresh }),
  ]);
  if (snapshot.status === 'rejected') {
    store.set({ isLoading: false, hasLoadFailed: true });
    return;
  }
  const beta = fundamentals.status === 'fulfilled' ? (fundamentals.value.beta ?? null) : null;
  store.set({ isLoading: false, facts: { cachedAt: Date.now(), snapshot: snapshot.value, beta } });
}

/**
 * Called on mount: drops a stale AI view, and loads the data unless it is fresh. Returns the function
 * to call on unmount: it drops an error that was seen, so that one which comes later is shown.
 */
export function openSnapshot(symbol: string): () => void {
  const store = snapshotStoreOf(symbol);
  store.set(({ aiEntry }) => ({ aiEntry: isFresh(aiEntry) ? aiEntry : null }));
  void loadSnapshot(symbol, false);
  return () => store.set({ aiError: null });
}

interface AiViewRequest {
  symbol: string;
  force: boolean;
  buildContext: () => object | null;
  t: Translate;
}

/** Requests the agent's view unless the last one is fresh. A failure keeps the last one. */
export async function refreshAiView({
  symbol,
  force,
  buildContext,
  t,
}: AiViewRequest): Promise<void> {
  const store = snapshotStoreOf(symbol);
  store.set({ aiError: null });
  if (!force && isFresh(store.get().aiEntry)) return;
  const context = buildContext();
  if (!context) {
    store.set({ aiError: t('watchlistSnapshot.error.liveDataLoading') });
    return;
  }
  const provider = resolveAiProviderPreference();
  store.set({ isAnalyzing: true });
  try {
    const result = await streamStockAnalysis(
      { symbol, context: { ...context }, provider },
      () => {},
    );
    if (!result) throw new Error(t('watchlistSnapshot.error.aiNoResult'));
    store.set({ isAnalyzing: false, aiEntry: { cachedAt: Date.now(), analysis: result.analysis } });
  } catch (error) {
    const aiError = explainStreamFailure(error, t, t('watchlistSnapshot.error.refreshAi'));
    store.set({ isAnalyzing: false, aiError });
  }
}
