import type { AiProviderId } from '../../../shared/ai-providers';
import { isRecent } from '../../../shared/recency';
import type { StockAnalysisStreamEvent } from '../../../shared/stock-analysis';
import type { Language, Translate } from '../../foundation/i18n';
import {
  readStockAnalysisCache,
  saveStockAnalysisCache,
  stockAnalysisCacheKey,
  type StockAnalysisCacheEntry,
} from '../../foundation/stock-analysis';
import { createStore } from '../../foundation/store';
import {
  explainStreamFailure,
  StockAnalysisStreamError,
  streamStockAnalysis,
} from '../../foundation/streams';
import {
  buildAnalysisContextSignature,
  latestBarTimestampOf,
  type AnalysisContext,
} from './context-signature';

const FRESH_FOR_MS = 30 * 60_000;

interface ShownBrief extends StockAnalysisCacheEntry {
  /** An `expired-cache` brief is shown in place of a failed run. */
  source: 'live' | 'cache' | 'expired-cache';
}

const blank = {
  loading: false,
  /** The service's latest status text. */
  status: null as string | null,
  /** The headline so far. */
  streamedText: '',
  brief: null as ShownBrief | null,
  error: null as string | null,
  /** The agent tool is at its usage limit, so a retry would fail too. */
  isRateLimited: false,
};

export type AnalysisState = typeof blank & {
  /** Whether there has been a brief, an error or a retry. A later run doesn't reset it. */
  hasSettled: boolean;
};

interface AnalysisRun {
  symbol: string;
  provider: AiProviderId;
  language: Language;
  context: AnalysisContext | null;
  marketSessionHint: string | null;
  /** Runs even if there is a fresh brief, or a run of the same kind. */
  force: boolean;
  t: Translate;
}

/**
 * Runs one analysis at a time: a new run cancels the previous one, whose events are then ignored.
 */
export function createAnalysisRunner() {
  const store = createStore<AnalysisState>({ ...blank, hasSettled: false });
  let current: AbortController | undefined;
  /** What the latest run was about. */
  let topic: string | undefined;

  function cancel(): void {
    current?.abort();
    topic = undefined;
  }
  const settle = (outcome: Partial<AnalysisState>) =>
    store.set({ ...blank, ...outcome, hasSettled: true });

  function showProgress(event: StockAnalysisStreamEvent): void {
    if (event.type === 'status' && event.content) {
      store.set({ status: event.content });
      // A tool that isn't signed in can retry for minutes.
      if (event.source === 'provider_retry') store.set({ hasSettled: true });
    }
    if (event.type !== 'assistant_delta') return;
    store.set(({ streamedText }) => ({
      streamedText: (event.replaces ? '' : streamedText) + event.content,
      status: null,
    }));
  }

  async function run(request: AnalysisRun): Promise<void> {
    const { symbol, provider, language, context, t } = request;
    const newTopic = [symbol, provider, language].join();
    if (!request.force && newTopic === topic) return;
    cancel();
    topic = newTopic;
    if (!context) return settle({ error: t('stockAnalysis.error.contextUnavailable') });

    const contextSignature = buildAnalysisContextSignature(context, request.marketSessionHint);
    const key = stockAnalysisCacheKey(symbol, provider, language, contextSignature);
    const stored = readStockAnalysisCache(key);
    // In analyses saved by older versions, `symbol` is the agent's spelling: an order can follow.
    const saved =
      stored?.contextSignature === contextSignature
        ? { ...stored, analysis: { ...stored.analysis, symbol } }
        : null;
    if (saved && !request.force && isRecent(saved.cachedAt, FRESH_FOR_MS, Date.now())) {
      return settle({ brief: { ...saved, source: 'cache' } });
    }

    current = new AbortController();
    const { signal } = current;
    store.set({ ...blank, loading: true, status: t('stockAnalysis.status.readingContext') });
    try {
      const result = await streamStockAnalysis(
        { symbol, context: { ...context }, language, provider },
        (event) => signal.aborted || showProgress(event),
        signal,
      );
      if (signal.aborted) return;
      if (!result) throw new Error(t('stockAnalysis.error.noStructuredResult'));
      const entry = {
        analysis: result.analysis,
        generatedAt: result.generatedAt,
        provider,
        language,
        contextSignature,
        latestBarTimestamp: latestBarTimestampOf(context),
        cachedAt: Date.now(),
      };
      saveStockAnalysisCache(key, entry);
      settle({ brief: { ...entry, source: 'live' } });
    } catch (error) {
      if (signal.aborted) return;
      if (saved) return settle({ brief: { ...saved, source: 'expired-cache' } });
      settle({
        error: explainStreamFailure(error, t, t('stockAnalysis.error.runFailed')),
        isRateLimited: error instanceof StockAnalysisStreamError && error.code === 'rate_limited',
      });
    }
  }

  return { store, run, cancel };
}
