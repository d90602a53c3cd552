import { saveAiAuthoringProvider } from '../../../foundation/agents';
import { createStore, type Store } from '../../../foundation/store';
import type { ResearchPreferences } from '../types';
import { loadResearchPreferences, saveResearchPreferences } from './preferences';

/** The user's selections and inputs. Kept across symbols until the page is closed. */
export type ResearchChoices = Store<ResearchPreferences & { focusText: string }>;

export const createResearchChoices = (): ResearchChoices =>
  createStore({ ...loadResearchPreferences(), focusText: '' });

/** Applies and stores a preference. A selected agent also becomes the app-wide default. */
export function choosePreference(
  choices: ResearchChoices,
  change: Partial<ResearchPreferences>,
): void {
  const agent = change.provider ?? change.newsProvider;
  if (agent) saveAiAuthoringProvider(agent);
  choices.set(change);
  const { language, provider, newsProvider } = choices.get();
  saveResearchPreferences({ language, provider, newsProvider });
}
