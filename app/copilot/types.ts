import type { AiProviderId, AiProviderSelection } from '../shared/ai-providers';

/** The workspace state as sent by the page. No member is guaranteed to exist. */
export type CopilotContext = Record<string, unknown>;

/** The agent tool that handles a request, with its model and effort. */
export interface Agent extends AiProviderSelection {
  provider: AiProviderId;
  /** Display name. */
  providerLabel: string;
}
