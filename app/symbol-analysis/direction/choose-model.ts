import type { AiProviderCatalog } from '../../ai-provider-config';
import type { AiProviderSelection } from '../../shared/ai-providers';
import type { DirectionProvider } from '../../shared/direction-predictions';
import { readDirectionModels } from '../config';

/** A bare name may mean a variant with a longer context, which no prediction needs. */
const claudeAliases = ['sonnet', 'opus', 'haiku'];

/** The model of the settings, else the one that the user has chosen for the tool. */
export function chooseModel(
  provider: DirectionProvider,
  aiProviders: Pick<AiProviderCatalog, 'resolveProviderRuntimeConfig'>,
): AiProviderSelection {
  const settings = readDirectionModels(provider);
  const chosen = aiProviders.resolveProviderRuntimeConfig(provider);
  const isAlias = provider === 'claude' && claudeAliases.includes(chosen.model.toLowerCase());
  return {
    model: settings.model || (!isAlias && chosen.model) || settings.standardModel,
    reasoningEffort: settings.reasoningEffort || chosen.reasoningEffort || 'medium',
  };
}
