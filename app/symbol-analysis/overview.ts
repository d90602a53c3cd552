import type { PromptRunner } from '../ai_service';
import type { AiProviderId } from '../shared/ai-providers';
import { readOverviewSettings } from './config';

/**
 * It reads what strangers have written on the web, and nobody is asked before it acts: so it may
 * look things up, and touch nothing.
 */
const CLAUDE_TOOLS = 'WebSearch,WebFetch';

export interface OverviewRequest {
  provider: AiProviderId;
  prompt: string;
  /** What the text is for, as the AI service lists it. */
  capability: string;
  /** In place of the settings. Only Codex takes an effort. */
  reasoningEffort?: string;
  timeoutMs?: number;
  /** Kept in the record of the run. */
  metadata?: Record<string, unknown>;
}

export interface Overview {
  text: string;
  model: string;
  /** The end of what the tool wrote to its standard error. */
  stderrTail: string | null;
}

/**
 * Has a text written, by the model that the settings name for the tool. Fails with the run's own
 * `AiProviderError`.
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
