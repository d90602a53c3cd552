import type { AiProviderId } from '../../shared/ai-providers';
import { runClaudeTurn } from './claude';
import { runWatchlistCopilotCodexAppServer } from './codex-app-server';
import { runWatchlistCopilotCodexExec } from './codex-exec';
import { readCopilotSettings } from './config';
import { runGeminiTurn } from './gemini';
import type { CopilotTurnOptions, CopilotTurnResult } from './types';

/**
 * Lets an agent answer one question. Fails with a `CopilotError`, or with an `AbortError` when the
 * caller gives up.
 */
export function runWatchlistCopilotModel(
  provider: AiProviderId,
  options: CopilotTurnOptions,
): Promise<CopilotTurnResult> {
  if (provider === 'claude') return runClaudeTurn(options);
  if (provider === 'gemini') return runGeminiTurn(options);
  const isOneRun = options.responseSchema && !readCopilotSettings().streamsStructured;
  return isOneRun
    ? runWatchlistCopilotCodexExec(options)
    : runWatchlistCopilotCodexAppServer(options);
}
