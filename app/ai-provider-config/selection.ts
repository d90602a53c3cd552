import type { AiProviderCatalogEntry, AiProviderSelection } from '../shared/ai-providers';

/**
 * Fits a choice to what the tool offers. A model that it doesn't list gives way to its first one, an
 * effort that the model doesn't know to the model's own. Both stay empty where there is no choice.
 */
export function fitSelection(
  entry: AiProviderCatalogEntry,
  wanted: Partial<AiProviderSelection> = {},
): AiProviderSelection {
  const id = (wanted.model || entry.defaultModel).trim();
  const model = entry.models.find((offered) => offered.id === id) ?? entry.models[0];
  const levels = model?.reasoningLevels.length ? model.reasoningLevels : entry.reasoningLevels;
  const efforts = levels.map(({ value }) => value);
  const ofTheModel = model?.defaultReasoningEffort ?? '';
  const effort = (wanted.reasoningEffort || entry.defaultReasoningEffort || ofTheModel).trim();
  const reasoningEffort = [effort, ofTheModel].find((value) => efforts.includes(value));
  return { model: model?.id ?? '', reasoningEffort: reasoningEffort ?? efforts[0] ?? '' };
}
