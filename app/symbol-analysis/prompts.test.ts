/*
 * Keeps the prompt files and the prompts in the code identical, so that falling back to the code
 * doesn't change what the model is told.
 */
import path from 'node:path';
import { expect, test } from 'vitest';
import { resolvePromptFile } from '../ai_service';
import { edgeSignalPrompt } from './direction/prompts';
import { followUpPrompt, initialPrompt } from './trade-assistant/prompts';

// `vitest -u` updates the files.
test.each([
  ['ai_trade_assistant_initial.md', initialPrompt],
  ['ai_trade_assistant_follow_up.md', followUpPrompt],
  ['ai_direction_prediction.md', edgeSignalPrompt],
])('prompts/%s matches the fallback in the code', async (file, prompt) => {
  // The files end with a line break that the constants lack.
  await expect(`${prompt}\n`).toMatchFileSnapshot(path.resolve(resolvePromptFile('', file)));
});
