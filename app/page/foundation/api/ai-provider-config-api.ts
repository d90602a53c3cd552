import type {
  AiProviderConfigPayload,
  AiProviderId,
  AiProviderSelection,
} from '../../../shared/ai-providers';
import { apiHttpNoAuth } from './api-http';

const configPath = '/api/ai-provider-config';
const UPDATE_TIMEOUT_MS = 300_000;

/** The agent tools, their models, and the user's choice among them. */
export const aiProviderConfigApi = {
  /** `refresh` detects tools and models again. */
  getProviderConfig(refresh = false): Promise<AiProviderConfigPayload> {
    return apiHttpNoAuth.get(configPath, { query: { refresh: refresh ? '1' : undefined } });
  },

  saveProviderSelection(
    provider: AiProviderId,
    selection: AiProviderSelection,
  ): Promise<AiProviderConfigPayload> {
    return apiHttpNoAuth.put(`${configPath}/${provider}`, { selection });
  },

  /** Runs the tool's self-update. */
  updateProviderCli(provider: AiProviderId): Promise<AiProviderConfigPayload> {
    return apiHttpNoAuth.post(
      `${configPath}/${provider}/update-cli`,
      {},
      { timeoutMs: UPDATE_TIMEOUT_MS },
    );
  },
};
