/*
 * Checks how Claude model names are extracted from help output and session text, and how the
 * merged list is ordered and freed of duplicates.
 */
import { expect, test } from 'vitest';
import { findModelsInHelp, findModelsInText, sortClaudeModels } from './claude-models';

test('sorts aliases first, then each family with its newest version first', () => {
  const inOrder = [
    'fable',
    'opus',
    'sonnet',
    'haiku',
    'claude-fable-5',
    'claude-opus-5',
    'claude-opus-4-10',
    'claude-opus-4-6',
    'claude-opus-4-5-20251101',
    'claude-opus-4-5',
    'claude-sonnet-4-6',
    'claude-haiku-4-5-20251001',
    'my-model',
  ];
  // Reversing the input makes the sort do all the work, and the second `opus` must disappear.
  expect(sortClaudeModels([...inOrder].reverse().concat('opus'))).toEqual(inOrder);
});

test('finds quoted names and full model ids in the help of the tool', () => {
  // `Sonnet` is returned in lower case, `bash` is no model, and the final full stop isn't part of
  // the id.
  const help = "Use 'opus' or 'Sonnet', not 'bash', or e.g. claude-opus-4-6.";
  expect(findModelsInHelp(help)).toEqual(['opus', 'sonnet', 'claude-opus-4-6']);
});

test.each([
  ['{"model":"claude-sonnet-4-6-v1:0"}', ['claude-sonnet-4-6']],
  ['claude-opus-4-7 and claude-opus-4-7.', ['claude-opus-4-7']],
  ['claude-opus-4-1-20250805, claude-sonnet-4-20250514, claude-opus-4-0 ', []],
  // An ordinary phrase, and a name cut off at the end of a chunk.
  ['a claude-sonnet-based claude-opus-4-5-2025', []],
])('finds the model ids in %s', (text, models) => {
  expect(findModelsInText(text)).toEqual(models);
});
