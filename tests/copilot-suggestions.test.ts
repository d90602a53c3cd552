/*
 * Checks how questions are sorted into those about the product and those about the market. The
 * first test runs the classifier over the app's own suggestions in both languages, and the second
 * over typical questions that users type.
 */
import { expect, test } from 'vitest';
import { copilotTexts } from '../app/page/foundation/i18n/texts/copilot';
import { isProductQuestion } from '../app/product_brain';

test('all suggested questions get bars and orders, except those about the lab', () => {
  const suggestions = Object.entries(copilotTexts).flatMap(([key, text]) =>
    key.endsWith('.prompt') && typeof text === 'object' ? [{ key, ...text }] : [],
  );
  // Guards the filter above: if the keys were renamed, an empty list would otherwise go unnoticed.
  expect(suggestions).toHaveLength(7);
  // Each language adds the key once, so a prompt that counts as a product question in both appears
  // twice below.
  const short = suggestions.flatMap(({ key, en, he }) =>
    [en, he].filter((text) => isProductQuestion(text.replace('{{symbol}}', 'NVDA'))).map(() => key),
  );
  expect(short).toEqual(['copilot.suggest.strategy.prompt', 'copilot.suggest.strategy.prompt']);
});

test.each([
  ['How do I change the language in this app?', true],
  ['What can you do?', true],
  ['איפה ההגדרות?', true],
  ['What is the copilot view on Tesla?', false],
  ['Where is support on this page?', false],
  ['How do I close nvda in the app?', false],
  ['מה אתה יכול להגיד על אנבידיה?', false],
])('"%s" is only about the product: %s', (message, expected) => {
  expect(isProductQuestion(message)).toBe(expected);
});
