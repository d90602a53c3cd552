import { expect, test } from 'vitest';
import { copilotTexts } from '../app/page/foundation/i18n/texts/copilot';
import { isProductQuestion } from '../app/product_brain';

test('all questions that the panel offers get bars and orders, but for the one on the lab', () => {
  const suggestions = Object.entries(copilotTexts).flatMap(([key, text]) =>
    key.endsWith('.prompt') && typeof text === 'object' ? [{ key, ...text }] : [],
  );
  expect(suggestions).toHaveLength(8);
  const short = suggestions.flatMap(({ key, en, he }) =>
    [en, he].filter((text) => isProductQuestion(text.replace('{{symbol}}', 'NVDA'))).map(() => key),
  );
  expect(short).toEqual(['copilot.suggest.strategy.prompt', 'copilot.suggest.strategy.prompt']);
});
