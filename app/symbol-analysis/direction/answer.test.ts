/*
 * Checks how a model's raw answer becomes a prediction. The first tests feed odds through
 * `readPrediction` and compare the verdict and rounded percentages, then cover answers that it
 * rejects. The last ones pass raw text to `openClaudeEnvelope`, which must dig out the same record
 * from several wrappings or throw an error with a status and details.
 */
import { expect, test } from 'vitest';
import { parseAnswer, readPrediction } from './answer';
import { openClaudeEnvelope } from './claude-answer';

/**
 * The evidence mixes a blank, a number and a third text, so that a correct reader keeps just two
 * trimmed lines.
 */
const answer = (odds: object, fields: object = {}) => ({
  verdict: 'down_first',
  probabilities: odds,
  summaryText: ' It rises. ',
  evidenceLines: ['', ' volume 2.1x ', 7, 'above VWAP', 'third'],
  ...fields,
});
const odds = (...[upFirst, downFirst, noEdge]: readonly unknown[]) =>
  answer({ upFirst, downFirst, noEdge });

// The stated verdict is `down_first` in each row, so the expected ones show that the odds decide.
// A numeric string counts as a number and null as 0: 2, '1' and null give 67, 33 and 0.
test.each([
  [[70, 20, 10], 'up_first', [70, 20, 10]],
  [[0.2, 0.3, 0.5], 'no_edge', [20, 30, 50]],
  [[2, '1', null], 'up_first', [67, 33, 0]],
  [[1, 2, 3], 'no_edge', [17, 33, 50]],
  [[1, 8, 3], 'down_first', [8, 67, 25]],
  [[50, 0, 50], 'no_edge', [50, 0, 50]],
  // Equal odds never return a direction, even if rounding makes them differ.
  [[1, 1, 1], 'no_edge', [33, 33, 34]],
  [[45.5, 45.5, 9], 'no_edge', [46, 45, 9]],
] as const)(
  'the odds %j return %s with the percentages %j',
  (values, verdict, [up, down, none]) => {
    expect(readPrediction(odds(...values))).toEqual({
      verdict,
      probabilities: { upFirst: up, downFirst: down, noEdge: none },
      summaryText: 'It rises.',
      evidenceLines: ['volume 2.1x', 'above VWAP'],
    });
  },
);

test('insufficient_data ignores the probabilities of the model', () => {
  const prediction = answer(
    { upFirst: 5, downFirst: 1, noEdge: 1 },
    { verdict: 'INSUFFICIENT_DATA ' },
  );
  expect(readPrediction(prediction)).toMatchObject({
    verdict: 'insufficient_data',
    probabilities: { upFirst: 0, downFirst: 0, noEdge: 100 },
  });
});

// The last two rows have empty odds as well. They get their own message because the verdict and
// the summary are checked before the odds.
test.each([
  [odds(1, undefined, 1), 'downFirst must be a non-negative number'],
  [odds(1, 1, -1), 'noEdge must be a non-negative number'],
  [odds(0, 0, 0), 'probabilities must sum to a positive number'],
  [answer([]), 'probabilities object is required'],
  [answer({}, { verdict: ' Up ' }), 'Unsupported verdict: up'],
  [answer({}, { summaryText: ' ' }), 'summaryText is required'],
])('%j is rejected: %s', (prediction, details) => {
  expect(() => readPrediction(prediction)).toThrow(
    expect.objectContaining({ details, httpStatus: 502 }),
  );
});

test.each([
  '```json\n{"verdict": "no_edge"}\n```',
  'Here it is: {"verdict": "no_edge"} I hope that it helps.',
  '{"is_error": false, "structured_output": {"verdict": "no_edge"}, "result": "done"}',
  '{"result": {"verdict": "no_edge"}}',
  '{"result": "```\\n{\\"verdict\\": \\"no_edge\\"}\\n```"}',
])('openClaudeEnvelope finds the answer in %s', (text) => {
  expect(openClaudeEnvelope(text)).toEqual({ verdict: 'no_edge' });
});

// A status outside 400 to 599 becomes 502. The text without JSON has 900 characters, of which the
// details keep 800.
test.each([
  ['{"is_error": true, "api_error_status": 529, "result": "Overloaded"}', 529, 'Overloaded'],
  ['{"is_error": true, "api_error_status": 200, "result": "Odd"}', 502, 'Odd'],
  [`${'No JSON. '.repeat(100)}`, 502, 'No JSON. '.repeat(100).slice(0, 800)],
])('openClaudeEnvelope throws for %s', (text, httpStatus, details) => {
  expect(() => openClaudeEnvelope(text)).toThrow(expect.objectContaining({ httpStatus, details }));
  expect(() => parseAnswer('{')).toThrow('Provider returned malformed JSON');
});
