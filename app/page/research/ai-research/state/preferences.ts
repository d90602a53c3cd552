/*
 * Keeps the page's preferences and the recently opened tickers in the app's storage, each under
 * its own key. What is read back is treated as unknown data: unsupported values give way to a
 * default, and entries of the wrong type are dropped.
 */
import { AI_PROVIDER_IDS, type AiProviderId } from '../../../../shared/ai-providers';
import { readList, readRecord } from '../../../../shared/value-readers';
import { readAiAuthoringProvider, resolveAiProviderPreference } from '../../../foundation/agents';
import { readStored, writeStored } from '../../../foundation/store';
import type { NewsProviderId, ResearchPreferences } from '../types';

const PREFERENCES_KEY = 'qelt_research_preferences';
const RECENT_TICKERS_KEY = 'qelt_research_recent_tickers';
const MAX_RECENT_TICKERS = 8;

export const newsProviders: readonly NewsProviderId[] = ['codex', 'claude'];

/** The app-wide agent preference overrides the one stored for this page. */
function resolveProvider<Id extends AiProviderId>(supported: readonly Id[], stored: unknown): Id {
  // The stored id counts only if it is among `supported`, so a stored 'gemini' is passed over for
  // the news. The last step picks a default.
  return (readAiAuthoringProvider(supported) ??
    supported.find((id) => id === stored) ??
    resolveAiProviderPreference(supported)) as Id;
}

export function loadResearchPreferences(): ResearchPreferences {
  const value = readStored(PREFERENCES_KEY);
  const stored = readRecord(value);
  return {
    language: stored.language === 'he' ? 'he' : 'en',
    provider: resolveProvider(AI_PROVIDER_IDS, stored.provider),
    newsProvider: resolveProvider(newsProviders, stored.newsProvider),
  };
}

/**
 * Replaces the whole record, so callers must pass all the fields and not just the changed one.
 */
export function saveResearchPreferences(preferences: ResearchPreferences): void {
  writeStored(PREFERENCES_KEY, preferences);
}

/** Newest first. */
export function readRecentTickers(): string[] {
  const texts = readList(readStored(RECENT_TICKERS_KEY)).filter(
    (entry) => typeof entry === 'string',
  );
  return [...new Set(texts)].slice(0, MAX_RECENT_TICKERS);
}

/** Moves the symbol to the front of the list, then stores and returns the list. */
export function rememberRecentTicker(symbol: string, previous: string[]): string[] {
  // A set keeps the first occurrence, so 'B' before ['A', 'B'] gives ['B', 'A']. A ninth ticker
  // pushes out the oldest.
  const tickers = [...new Set([symbol, ...previous])].slice(0, MAX_RECENT_TICKERS);
  writeStored(RECENT_TICKERS_KEY, tickers);
  return tickers;
}
