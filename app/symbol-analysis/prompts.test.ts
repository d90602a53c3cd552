import path from 'node:path';
import { expect, test } from 'vitest';
import { resolvePromptFile } from '../ai_service';
import { edgeSignalPrompt } from './direction/prompts';
import { followUpPrompt, initialPrompt } from './trade-assistant/prompts';

// `vitest -u` writes the files anew.
test.each([
  ['ai_trade_assistant_initial.md', initialPrompt],
  ['ai_trade_assistant_follow_up.md', followUpPrompt],
  ['ai_direction_prediction.md', edgeSignalPrompt],
])('prompts/%s ships what serves in its place', async (file, prompt) => {
  await expect(`${prompt}\n`).toMatchFileSnapshot(path.resolve(resolvePromptFile('', file)));
});
