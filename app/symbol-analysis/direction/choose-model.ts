import type { AiProviderCatalog } from '../../ai-provider-config';
import type { AiProviderSelection } from '../../shared/ai-providers';
import type { DirectionProvider } from '../../shared/direction-predictions';
import { readDirectionModels } from '../config';

/** An alias may select a variant with a longer context, which predictions don't need. */
const claudeAliases = ['sonnet', 'opus', 'haiku'];

/** Returns the configured model, else the one that the user has selected for the tool. */
export function chooseModel(
  provider: DirectionProvider,
  aiProviders: Pick<AiProviderCatalog, 'resolveProviderRuntimeConfig'>,
): AiProviderSelection {
  const settings = readDirectionModels(provider);
  const chosen = aiProviders.resolveProviderRuntimeConfig(provider);
  const isAlias = provider === 'claude' && claudeAliases.includes(chosen.model.toLowerCase());
  return {
    model: settings.model || (!isAlias && chosen.model) || settings.defaultModel,
    reasoningEffort: settings.reasoningEffort || chosen.reasoningEffort || 'medium',
  };
}
