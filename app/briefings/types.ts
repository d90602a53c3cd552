import type { AiProviderCatalog } from '../ai-provider-config';
import type { PromptRunner } from '../ai_service';
import type { AiProviderId } from '../shared/ai-providers';
import type { BriefingJob } from '../shared/briefing-jobs';
import type { Language } from '../shared/languages';

export interface BriefingServices {
  aiIntegrationService: PromptRunner;
  aiProviders: Pick<AiProviderCatalog, 'resolveProviderRuntimeConfig'>;
  now: () => number;
}

export interface BriefingRequest {
  /** The context sent by the page, inserted into the prompt unchanged. */
  context: Record<string, unknown>;
  language: Language;
  provider: AiProviderId;
}

export type PhaseListener = (
  phase: 'preparing_prompt' | 'running_ai' | 'persisting',
  details: BriefingJob<unknown>['phaseDetails'],
) => void;
