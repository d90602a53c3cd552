/*
 * Checks how a user's message becomes prompt context: the intent it is given, the features that
 * are selected and the text that describes them. Tests that need their own features write a
 * `features.json` into the data root of the test helper and pass that folder along. The last test
 * reads the real product folder instead, and compares its files with the knowledge index and the
 * intent profiles.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { buildProductBrainContext } from './build-context';
import { PRODUCT_BRAIN_DIR } from './config';
import { readProductBrain, summarizeFeaturesForPrompt } from './features';
import { INTENT_PROFILES } from './intent-profiles';
import { MARKDOWN_DOCS } from './knowledge-index';
import { dataRoot as directory } from '../../tests/helpers/own-data-root';

afterEach(() => vi.restoreAllMocks());

/**
 * Takes raw text instead of an object, so that a test can also write invalid JSON. Each call
 * replaces the previous file.
 */
const writeFeatures = (text: string) => writeFileSync(path.join(directory, 'features.json'), text);

test.each([
  ['hi', 'unknown'],
  ['how do i open the chart', 'execute_action'],
  ['help me backtest', 'validate_strategy'],
  ['how can i import my portfolio', 'learn_platform'],
  ['Where should I start', 'get_help'],
  ['a LONG-term plan', 'discover_opportunities'],
])('"%s" has the intent %s', (message, intent) => {
  expect(buildProductBrainContext({ message }).intent).toBe(intent);
});

test("selects the intent's features first, then those named in the message", () => {
  const features = [
    { id: 'weak', description: 'green apples' },
    { id: 'strong', name: 'Pears', route: '/p', actions: ['peel', 'eat'] },
    { id: 'strategy_lab' },
    { id: 'unrelated' },
  ];
  writeFeatures(JSON.stringify({ features, global_safety_rules: ['Wash first.'] }));
  const found = buildProductBrainContext({ message: 'backtest apples and pears', directory });
  // `backtest` brings in `strategy_lab` through the intent, ahead of both named features. `strong`
  // matches by its name and `weak` only by its description, so it overtakes `weak` although the
  // file lists it later.
  expect(found.selectedFeatureIds).toEqual(['strategy_lab', 'strong', 'weak']);
  // The context keeps the order of the file, unlike the ranked ids above. A feature without a name
  // appears under its id.
  expect(found.context).toContain(
    '- Pears: \n  Route: /p\n  Actions: peel, eat\n- strategy_lab: \n\nGlobal safety rules:\n- Wash first.',
  );
  expect(found.context).toContain('- strategy-lab.md (selected): ');
  expect(found.context).toContain('- faq.md (available): ');
});

test('clips a long capability map and ignores a damaged one', () => {
  writeFeatures(JSON.stringify({ features: [{ id: 'a', description: 'x'.repeat(2000) }] }));
  // A function, because the file changes between the two calls and each must see its current text.
  const build = () => buildProductBrainContext({ message: 'hi', directory }).context;
  expect(build()).toContain('x\n[truncated for prompt size]\n\nKnowledge files');
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  writeFeatures('{');
  expect(build()).toContain('(unknown)\n\nKnowledge files');
  expect(warn.mock.calls[0]?.[1]).toBe('Failed to parse JSON:');
});

test('all documents and features exist, and the five longest features fit without clipping', () => {
  // Sorted on both sides because only the names matter. A file without an index entry fails here,
  // as does an entry without a file.
  expect(readdirSync(PRODUCT_BRAIN_DIR).sort()).toEqual([...MARKDOWN_DOCS, 'features.json'].sort());
  const capabilities = readProductBrain(PRODUCT_BRAIN_DIR)!;
  const lengthOf = (...ids: string[]) => summarizeFeaturesForPrompt(capabilities, ids).length;
  // Longest first, each measured alone, so the first five are the worst case for a selection of
  // five.
  const ids = capabilities.features.map(({ id }) => id).sort((a, b) => lengthOf(b) - lengthOf(a));
  expect(new Set(ids)).toEqual(new Set(INTENT_PROFILES.learn_platform.featureIds));
  expect(lengthOf(...ids.slice(0, 5))).toBeLessThanOrEqual(1600);
});
