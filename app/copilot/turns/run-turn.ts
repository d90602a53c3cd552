/*
 * Chooses the runner for a turn by its provider. Codex has two: chats use the app-server, and so
 * do structured turns unless their streaming is switched off in the settings.
 */
import type { AiProviderId } from '../../shared/ai-providers';
import { runClaudeTurn } from './claude';
import { runWatchlistCopilotCodexAppServer } from './codex-app-server';
import { runWatchlistCopilotCodexExec } from './codex-exec';
import { readCopilotSettings } from './config';
import { runGeminiTurn } from './gemini';
import type { CopilotTurnOptions, CopilotTurnResult } from './types';

/**
 * Runs a single agent turn. Rejects with a `CopilotError`, or with an `AbortError` if the caller
 * aborts.
 */
export function runWatchlistCopilotModel(
  provider: AiProviderId,
  options: CopilotTurnOptions,
): Promise<CopilotTurnResult> {
  if (provider === 'claude') return runClaudeTurn(options);
  if (provider === 'gemini') return runGeminiTurn(options);
  // Both conditions are needed: without a schema, the setting has no effect.
  const usesExec = options.responseSchema && !readCopilotSettings().streamsStructuredAnswers;
  return usesExec
    ? runWatchlistCopilotCodexExec(options)
    : runWatchlistCopilotCodexAppServer(options);
}
