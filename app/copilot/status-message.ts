/*
 * Chooses a waiting message from the provider and the elapsed seconds, with more stages for codex
 * than for the others.
 */
import type { Agent } from './types';

const slowEfforts = ['high', 'xhigh', 'max'];

/** The status shown until the agent sends its first text. */
export function buildWatchlistCopilotStatusMessage({
  provider,
  providerLabel: label,
  model,
  reasoningEffort,
  elapsedSeconds: seconds,
}: Agent & { elapsedSeconds: number }): string {
  // The limits are exclusive: 11 seconds still gives this first message, and 12 moves on.
  if (seconds < 12) {
    const isSlow = provider === 'codex' && slowEfforts.includes(reasoningEffort.toLowerCase());
    const note = isSlow ? ` ${reasoningEffort.toUpperCase()} reasoning is slower but deeper.` : '';
    return `${label} is reading the watchlist, chart, and available data.${note}`;
  }
  // Other providers keep this one message from 12 seconds on; the stages below, at 30 and 75
  // seconds, are for codex alone.
  if (provider !== 'codex') {
    return `${label} is still analyzing the watchlist context (${seconds}s elapsed)...`;
  }
  if (seconds < 30) {
    return `${label} is still reasoning. Live text will appear as soon as the model starts emitting the answer.`;
  }
  if (seconds < 75) {
    // An empty model name falls back to a general phrase.
    return `${label} is still working (${seconds}s). Waiting for the first answer tokens from ${model || 'the selected GPT model'}; they will stream immediately when available.`;
  }
  return `${label} is taking longer than usual (${seconds}s). This is usually model reasoning, web/data fetching, or a large context; no answer tokens have been emitted yet.`;
}
