import type { AiProviderId, AiProviderSelection } from '../shared/ai-providers';

/** The workspace as the page describes it. Nothing in it is guaranteed. */
export type CopilotContext = Record<string, unknown>;

export type Language = 'en' | 'he';

/** The agent tool that answers a request, with its model and effort. */
export interface Agent extends AiProviderSelection {
  provider: AiProviderId;
  /** Its name for the user. */
  providerLabel: string;
}
