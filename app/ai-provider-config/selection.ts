import { readReasoningEffort } from '../shared/agent-texts';
import type { AiProviderCatalogEntry, AiProviderSelection } from '../shared/ai-providers';
import { isRecord, readText } from '../shared/value-readers';

/**
 * Adjusts a selection to what the tool offers. An unknown model is replaced by the first one, an
 * unsupported effort by the model's default. While the tool lists no models, the selection is kept.
 * Gemini has no selection.
 */
export function fitSelection(
  entry: AiProviderCatalogEntry,
  requested: Partial<AiProviderSelection> = {},
): AiProviderSelection {
  if (entry.id === 'gemini') return { model: '', reasoningEffort: '' };
  const id = (requested.model || entry.defaultModel).trim();
  const effort = (requested.reasoningEffort || entry.defaultReasoningEffort).trim();
  const model = entry.models.find((offered) => offered.id === id) ?? entry.models[0];
  if (!model) return { model: id, reasoningEffort: readReasoningEffort(effort) };
  const levels = model.reasoningLevels.length ? model.reasoningLevels : entry.reasoningLevels;
  const efforts = levels.map(({ value }) => value);
  const offered = [effort, model.defaultReasoningEffort].find((value) => efforts.includes(value));
  return { model: model.id, reasoningEffort: offered ?? efforts[0] ?? '' };
}

/** Reads model and effort from a request body. Returns null if there is no selection. */
export function readRequestedSelection(value: unknown): AiProviderSelection | null {
  if (!isRecord(value)) return null;
  return { model: readText(value['model']), reasoningEffort: readText(value['reasoningEffort']) };
}
