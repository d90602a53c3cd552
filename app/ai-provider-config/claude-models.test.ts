import { expect, test } from 'vitest';
import { findModelsInHelp, findModelsInText, sortClaudeModels } from './claude-models';

test('models are offered by family, the newest first, after the names that mean the newest', () => {
  const inOrder = [
    ...['fable', 'opus', 'sonnet', 'haiku', 'claude-fable-5'],
    ...['claude-opus-5', 'claude-opus-4-10', 'claude-opus-4-6', 'claude-opus-4-5-20251101'],
    ...['claude-opus-4-5', 'claude-sonnet-4-6', 'claude-haiku-4-5-20251001', 'my-model'],
  ];
  expect(sortClaudeModels([...inOrder].reverse().concat('opus'))).toEqual(inOrder);
});

test('the help of the tool names models in quotes and in examples', () => {
  const help = "Use 'opus' or 'Sonnet', not 'bash', or e.g. claude-opus-4-6.";
  expect(findModelsInHelp(help)).toEqual(['opus', 'sonnet', 'claude-opus-4-6']);
});

test.each([
  ['{"model":"claude-sonnet-4-6-v1:0"}', ['claude-sonnet-4-6']],
  ['claude-opus-4-7 and claude-opus-4-7.', ['claude-opus-4-7']],
  ['claude-opus-4-1-20250805, claude-sonnet-4-20250514, claude-opus-4-0 ', []],
  // Somebody's words, and the beginning of a name that goes on in the next piece of the file.
  ['a claude-sonnet-based claude-opus-4-5-2025', []],
])('%s', (text, models) => {
  expect(findModelsInText(text)).toEqual(models);
});
