/** The selected agent tool is stored in the browser; its model and effort on the server. */
import type {
  AiProviderCatalogEntry,
  AiProviderConfigPayload,
  AiProviderId,
  AiProviderSelection,
  AiReasoningLevel,
} from '../../../../shared/ai-providers';
import {
  agentShortNames,
  resolveCopilotProviderPreference,
  saveAiAuthoringProvider,
  saveCopilotProvider,
} from '../../../foundation/agents';
import { aiProviderConfigApi } from '../../../foundation/api';
import { createLogger } from '../../../foundation/logger';
import type { Store } from '../../../foundation/store';

const logger = createLogger('WatchlistCopilot');

export const createAgentState = () => ({
  selectedProvider: resolveCopilotProviderPreference({
    fallback: 'codex',
  }),
  catalogs: {} as Partial<AiProviderConfigPayload['providers']>,
  /** The server's selection, overlaid with an unsaved one. */
  selections: {} as Partial<AiProviderConfigPayload['selections']>,
  configLoading: false,
  selectionSaving: false,
  cliUpdating: false,
  /** What the user asked for and failed. */
  failedAction: null as 'refresh' | 'save' | 'update' | null,
});
export type AgentState = ReturnType<typeof createAgentState>;
type AgentStore = Store<AgentState>;

function reasoningLevelsForModel(
  catalog: AiProviderCatalogEntry | undefined,
  modelId: string,
): AiReasoningLevel[] {
  const own = catalog?.models.find(({ id }) => id === modelId)?.reasoningLevels;
  return own?.length ? own : (catalog?.reasoningLevels ?? []);
}

/** The selection shown in the picker: always a model and effort from the catalog. */
export function effectiveProviderSelection({ selectedProvider, catalogs, selections }: AgentState) {
  const [catalog, selection] = [catalogs[selectedProvider], selections[selectedProvider]];
  const wantedModel = selection?.model || catalog?.defaultModel || '';
  const entry = catalog?.models.find(({ id }) => id === wantedModel) ?? catalog?.models[0];
  const model = entry?.id ?? wantedModel;
  const levels = reasoningLevelsForModel(catalog, model);
  const wantedEffort =
    selection?.reasoningEffort || entry?.defaultReasoningEffort || catalog?.defaultReasoningEffort;
  const level = levels.find(({ value }) => value === wantedEffort) ?? levels[0];
  return { model, modelLabel: entry?.label || model, levels, reasoningEffort: level?.value ?? '' };
}

/** The selection sent with a message. If absent, the server uses its defaults. */
export function sentProviderConfig(state: AgentState): AiProviderSelection | undefined {
  const selection = state.selections[state.selectedProvider];
  return selection?.model || selection?.reasoningEffort ? selection : undefined;
}

export function headerModelLabel(state: AgentState): string {
  const { selectedProvider, catalogs } = state;
  return (
    sentProviderConfig(state)?.model ||
    catalogs[selectedProvider]?.defaultModel ||
    agentShortNames[selectedProvider]
  );
}

function takeConfig(agent: AgentStore, config: Partial<AiProviderConfigPayload>): void {
  agent.set({ catalogs: config.providers ?? {}, selections: config.selections ?? {} });
}

/** A failure is shown only when the user asked for the refresh. */
export async function loadProviderConfig(agent: AgentStore, refresh = false): Promise<void> {
  agent.set({ configLoading: true, failedAction: null });
  try {
    takeConfig(agent, await aiProviderConfigApi.getProviderConfig(refresh));
  } catch (error) {
    logger.warn('Failed to load provider config:', error);
    if (refresh) agent.set({ failedAction: 'refresh' });
  } finally {
    agent.set({ configLoading: false });
  }
}

export function selectProvider(agent: AgentStore, selectedProvider: AiProviderId): void {
  agent.set({ selectedProvider });
  saveCopilotProvider(selectedProvider);
  saveAiAuthoringProvider(selectedProvider);
}

/** Runs one save at a time. A selection that fails to save still applies to this panel. */
export async function saveProviderSelectionPatch(
  agent: AgentStore,
  patch: Partial<AiProviderSelection>,
): Promise<void> {
  const { selectedProvider, selections, selectionSaving } = agent.get();
  if (selectionSaving) return;
  const selection = { model: '', reasoningEffort: '', ...selections[selectedProvider], ...patch };
  agent.set({
    selections: { ...selections, [selectedProvider]: selection },
    selectionSaving: true,
    failedAction: null,
  });
  try {
    takeConfig(agent, await aiProviderConfigApi.saveProviderSelection(selectedProvider, selection));
  } catch (error) {
    logger.warn('Failed to save the provider config:', error);
    agent.set({ failedAction: 'save' });
  } finally {
    agent.set({ selectionSaving: false });
  }
}

/** Keeps the reasoning level if the model offers it. */
export function selectModel(agent: AgentStore, model: string): Promise<void> {
  const state = agent.get();
  const catalog = state.catalogs[state.selectedProvider];
  const levels = reasoningLevelsForModel(catalog, model).map(({ value }) => value);
  const current = effectiveProviderSelection(state).reasoningEffort;
  const modelDefault = catalog?.models.find(({ id }) => id === model)?.defaultReasoningEffort;
  const reasoningEffort = levels.includes(current) ? current : modelDefault || levels[0] || '';
  return saveProviderSelectionPatch(agent, { model, reasoningEffort });
}

export async function updateAgentCli(agent: AgentStore): Promise<void> {
  if (agent.get().cliUpdating) return;
  agent.set({ cliUpdating: true, failedAction: null });
  try {
    takeConfig(agent, await aiProviderConfigApi.updateProviderCli(agent.get().selectedProvider));
  } catch (error) {
    logger.warn('Failed to update the agent tool:', error);
    agent.set({ failedAction: 'update' });
  } finally {
    agent.set({ cliUpdating: false });
  }
}
