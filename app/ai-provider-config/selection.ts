import { readReasoningEffort } from '../shared/agent-texts';
import type { AiProviderCatalogEntry, AiProviderSelection } from '../shared/ai-providers';
import { isRecord, readText } from '../shared/value-readers';

/**
 * Fits a choice to what the tool offers. A model that it doesn't list gives way to its first one, an
 * effort that the model doesn't know to the model's own. While the tool lists no model,
 * the choice stands. Gemini takes none.
 */
export function fitSelection(
  entry: AiProviderCatalogEntry,
  wanted: Partial<AiProviderSelection> = {},
): AiProviderSelection {
  if (entry.id === 'gemini') return { model: '', reasoningEffort: '' };
  const id = (wanted.model || entry.defaultModel).trim();
  const effort = (wanted.reasoningEffort || entry.defaultReasoningEffort).trim();
  const model = entry.models.find((offered) => offered.id === id) ?? entry.models[0];
  if (!model) return { model: id, reasoningEffort: readReasoningEffort(effort) };
  const levels = model.reasoningLevels.length ? model.reasoningLevels : entry.reasoningLevels;
  const efforts = levels.map(({ value }) => value);
  const offered = [effort, model.defaultReasoningEffort].find((value) => efforts.includes(value));
  return { model: model.id, reasoningEffort: offered ?? efforts[0] ?? '' };
}

/** Reads the model and effort of a request body. Returns null when it names no selection. */
export function readRequestedSelection(value: unknown): AiProviderSelection | null {
  if (!isRecord(value)) return null;
  return { model: readText(value['model']), reasoningEffort: readText(value['reasoningEffort']) };
}
