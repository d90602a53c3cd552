/**
 * AI Reads continue when the detail window closes. One runs at a time, and results are kept for the
 * session.
 */
import { useState } from 'react';
import type { AiProviderId } from '../../../../shared/ai-providers';
import type { CodedText } from '../../../../shared/coded-texts';
import type { MarketBar } from '../../../../shared/market-bars';
import type { ScannerRow } from '../../../../shared/scanner';
import type { StockAnalysis, StockAnalysisRequest } from '../../../../shared/stock-analysis';
import { requestErrorText } from '../../../foundation/api';
import {
  pickByLanguage,
  translateCodedText,
  useI18n,
  type Language,
} from '../../../foundation/i18n';
import { createStore, useStore } from '../../../foundation/store';
import { streamStockAnalysis } from '../../../foundation/streams';
import { resolveScannerAiProvider, scannerAiCacheTtlMs } from '../config';
import { scannerStrings, type ScannerStrings } from '../strings';
import { buildAiReadContext } from './context';

/** Times are epoch milliseconds. */
interface AiReads {
  /**
   * Keyed by `scannerAiCacheKey`. Expired entries aren't removed here; the next result for the
   * same key overwrites them.
   */
  cache: Record<string, { analysis: StockAnalysis; storedAt: number }>;
  /**
   * The key tells which row shows as loading, and the controller cancels that run.
   */
  running: { key: string; controller: AbortController } | null;
  /**
   * Holds one failure at a time, and the start of any run clears it.
   */
  failure: { key: string; reason: CodedText; failedAt: number } | null;
}

const aiReads = createStore<AiReads>({ cache: {}, running: null, failure: null });

/**
 * Provider and language are part of the key, so changing either looks up a different result. The
 * symbol ignores case: `abc` and `ABC` share an entry.
 */
const scannerAiCacheKey = (symbol: string, provider: AiProviderId, language: Language) =>
  [symbol.toUpperCase(), provider, language].join('::');

/**
 * Aborts before clearing `running`, so the cancelled run finds its signal aborted when it reaches
 * its `catch` and `finally`.
 */
export function abortAiStockRead(): void {
  aiReads.get().running?.controller.abort();
  aiReads.set({ running: null });
}

async function runAiStockRead(
  key: string,
  request: StockAnalysisRequest,
  strings: ScannerStrings,
): Promise<void> {
  // A new run replaces the current one, even when that one belongs to another row.
  abortAiStockRead();
  const controller = new AbortController();
  aiReads.set({ running: { key, controller }, failure: null });
  try {
    const result = await streamStockAnalysis(request, () => {}, controller.signal);
    // An empty result is thrown so that it takes the same path as a failed request.
    if (!result) throw new Error(strings.aiNoResult);
    const entry = { analysis: result.analysis, storedAt: Date.now() };
    aiReads.set(({ cache }) => ({ cache: { ...cache, [key]: entry } }));
  } catch (error) {
    // A cancelled run isn't a failure, so it leaves no error behind.
    if (controller.signal.aborted) return;
    const reason = requestErrorText(error, strings.aiFailed);
    aiReads.set({ failure: { key, reason, failedAt: Date.now() } });
  } finally {
    // After an abort, `running` may already belong to the next run. Clearing it here would hide
    // that run's loading state.
    if (!controller.signal.aborted) aiReads.set({ running: null });
  }
}

/**
 * Rounds down to whole minutes: 259,000 ms gives 4. A result stored after the window opened has a
 * negative age and counts as just now.
 */
function describeAge(ageMs: number, language: Language): string {
  const minutes = Math.floor(ageMs / 60_000);
  if (minutes <= 0) return scannerStrings(language).justNow;
  return pickByLanguage(language, `${minutes}m ago`, `לפני ${minutes} דק׳`);
}

export type AiRead = ReturnType<typeof useAiRead>;

/**
 * The AI Read of the open row. Expiry is checked only on opening, so a displayed one never
 * disappears.
 */
export function useAiRead(row: ScannerRow, bars: MarketBar[]) {
  const { t, language } = useI18n();
  const { cache, running, failure } = useStore(aiReads);
  // Passed as a function, so the time is taken once per mount and stays fixed across renders.
  // Expiry, the age label and old failures are all measured against it.
  const [openedAt] = useState(Date.now);
  const { symbol } = row;
  const provider = resolveScannerAiProvider();
  const key = scannerAiCacheKey(symbol, provider, language);
  const stored = cache[key];
  // With a limit of 300,000 ms, a result stored 4 minutes before opening is shown and one stored 6
  // minutes before is not. A result that arrives while the window is open gives a negative
  // difference and always passes.
  const shown = stored && openedAt - stored.storedAt <= scannerAiCacheTtlMs ? stored : null;
  // A failure from before this opening is left out, so reopening a row doesn't bring back an old
  // error.
  return {
    loading: running?.key === key,
    error:
      failure?.key === key && failure.failedAt >= openedAt
        ? translateCodedText(t, failure.reason)
        : null,
    analysis: shown?.analysis ?? null,
    cachedAtLabel: shown && describeAge(openedAt - shown.storedAt, language),
    // The context is built on the click, from the row and bars of the latest render. The promise
    // can be dropped because the run stores its own failures.
    onRun: () => {
      const request = { symbol, context: buildAiReadContext(row, bars), provider, language };
      void runAiStockRead(key, request, scannerStrings(language));
    },
  };
}
