import type { PromptRunner } from '../ai_service';
import type { AiProviderId } from '../shared/ai-providers';
import { readOverviewSettings } from './config';

/**
 * Claude Code reads untrusted web pages here and runs without permission prompts, so it may only
 * search and fetch.
 */
const CLAUDE_TOOLS = 'WebSearch,WebFetch';

export interface OverviewRequest {
  provider: AiProviderId;
  prompt: string;
  /** See `AiPromptRequest`. */
  capability: string;
  /** Overrides the setting, for Codex only. */
  reasoningEffort?: string;
  timeoutMs?: number;
  /** Stored in the run record. */
  metadata?: Record<string, unknown>;
}

export interface Overview {
  text: string;
  model: string;
  /** The end of the tool's stderr. */
  stderrTail: string | null;
}

/**
 * Generates a text with the configured model of the provider. Rejects with the `AiProviderError` of
 * the run.
 */
export async function writeOverview(
  aiIntegrationService: PromptRunner,
  { provider, reasoningEffort, timeoutMs = 0, ...request }: OverviewRequest,
): Promise<Overview> {
  const settings = readOverviewSettings(provider);
  const { text, stderrTail } = await aiIntegrationService.runPrompt({
    ...request,
    provider,
    model: settings.model,
    reasoningEffort:
      provider === 'codex' && reasoningEffort ? reasoningEffort : settings.reasoningEffort,
    timeoutMs: timeoutMs > 0 && Number.isFinite(timeoutMs) ? timeoutMs : settings.timeoutMs,
    ...(provider === 'claude' && { tools: CLAUDE_TOOLS }),
  });
  return { text, model: settings.model, stderrTail };
}
