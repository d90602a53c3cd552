/** The agent tools that can answer AI requests. */
export const AI_PROVIDER_IDS = ['codex', 'claude', 'gemini'] as const;

export type AiProviderId = (typeof AI_PROVIDER_IDS)[number];

export const agentDisplayNames: Readonly<Record<AiProviderId, string>> = {
  codex: 'Codex',
  claude: 'Claude Code',
  gemini: 'Gemini',
};

export const findAiProvider = (id: unknown) => AI_PROVIDER_IDS.find((known) => known === id);

export interface AiReasoningLevel {
  /** The value passed to the tool. */
  value: string;
  label: string;
  description?: string;
}

export interface AiCatalogModel {
  id: string;
  label: string;
  description?: string;
  defaultReasoningEffort: string;
  reasoningLevels: AiReasoningLevel[];
}

/** Versions are x.y.z, empty when unknown. */
export interface AiCliStatus {
  version: string;
  latestVersion: string;
  updateAvailable: boolean;
  checkedAt: string;
}

export interface AiProviderCatalogEntry {
  id: AiProviderId;
  label: string;
  available: boolean;
  /** Where the list of models came from. */
  source: string;
  refreshedAt: string | null;
  defaultModel: string;
  defaultReasoningEffort: string;
  reasoningLevels: AiReasoningLevel[];
  models: AiCatalogModel[];
  error?: string;
  /** Codex and Claude Code only. */
  cli?: AiCliStatus;
}

/** Both are empty when the tool offers no choice. */
export interface AiProviderSelection {
  model: string;
  reasoningEffort: string;
}

/** The reply of each call under `/api/ai-provider-config`. */
export interface AiProviderConfigPayload {
  success: true;
  configFile: string;
  catalogUpdatedAt: string | null;
  providers: Record<AiProviderId, AiProviderCatalogEntry>;
  selections: Record<AiProviderId, AiProviderSelection>;
}
