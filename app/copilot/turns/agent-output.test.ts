import { describe, expect, it, test, vi } from 'vitest';
import type { AiProviderId } from '../../shared/ai-providers';
import type { AnswerProgressEvent } from '../../shared/copilot-messages';
import { explainExit } from './agent-failure';
import { parseWatchlistCopilotJson, findTextAnswer } from './agent-output';
import { createAnswerStreamer } from './answer-streamer';
import { readProgressText, toSentences } from './progress-text';
import { createToolCallMarkers, DRAFT_BEGIN, DRAFT_END } from './stream-markers';
import { createWatchlistCopilotToolCallBlockFilter } from './tool-call-filter';

const answer = (assistantMessage: unknown) => JSON.stringify({ assistantMessage });

describe('a structured answer', () => {
  it.each([
    ['alone', answer('A'), 'A'],
    ['colored', `\u001b[32m${answer('A')}\u001b[0m`, 'A'],
    ['the last of two', `${answer('A')} then ${answer('B')} {"other":1}`, 'B'],
    ['in a fence, which counts more', `\`\`\`json\n${answer('A')}\n\`\`\`\n${answer('B')}`, 'A'],
    ['with braces and quotes in its text', `So: ${answer('a "}" \\ b')}.`, 'a "}" \\ b'],
    ['after an odd quote', `The 5" screen } says ${answer('A')}`, 'A'],
    ['around others', `x {"assistantMessage":"A","draft":{"assistantMessage":"B"}}`, 'A'],
  ])('is found %s', (_place, output, expected) => {
    expect(parseWatchlistCopilotJson(output)?.assistantMessage).toBe(expected);
  });

  it.each(['', 'text', `[${answer('A')}`.slice(0, -1), answer(null), `"${'{'.repeat(9)}"`])(
    'is not taken from %j',
    (output) => expect(parseWatchlistCopilotJson(output)).toBeNull(),
  );
});

test.each([
  [
    'lines that belong together',
    '# Plan\n\n1. Buy\n   - 10 TSLA\n',
    '# Plan\n\n1. Buy\n   - 10 TSLA',
  ],
  ['no noise', 'Buy\ntokens used\n2026-01-05T14:30:00Z WARN slow\n--------', 'Buy'],
  ['no event that only reports', 'Buy\n{"item":{"type":"reasoning","text":"Hm"}}', 'Buy'],
  ['the last event', 'Old\n{"item":{"text":"Buy"}}\r\n{"type":"turn.completed","text":"x"}', 'Buy'],
  ['what follows an event', '{"item":{"text":"Old"}}\n42', '42'],
])('a text answer is %s', (_what, output, expected) => {
  expect(findTextAnswer('claude', output)).toBe(expected);
});

test.each([
  '{"assistantMessage":"A","toolCalls":[]}',
  'So:\n```json\n{"text":"Buy"}\n```\nWhen?',
  'Buy\n<<<CALLS>>>\n{"toolCalls":[\n{"type":"message"}\n]}\n<<<END>>>',
])('JSON in the plain text that Gemini prints is no event: %j', (answer) => {
  expect(findTextAnswer('gemini', answer)).toBe(answer);
});

describe('a failed agent', () => {
  const explain = (stdout: string, stderr = '', provider: AiProviderId = 'claude') =>
    explainExit({ provider, exitCode: 1, stdout, stderr });
  const resetsAt = 1_767_625_200;
  const retryAt = '2026-01-05T15:00:00.000Z';
  const event = (info: object) =>
    JSON.stringify({ type: 'rate_limit_event', rate_limit_info: info });

  it.each([
    ['seconds', event({ status: 'rejected', resetsAt }), retryAt],
    ['milliseconds', event({ resetsAt: resetsAt * 1000 }), retryAt],
    ['its error', '{"error":{"type":"rate_limit_error"}}', null],
    ['its status', '{"statusCode":429,"resetsAt":"soon"}', null],
  ])('has used up its limit, known by %s', (_how, output, expected) => {
    expect(explain(output)).toMatchObject({
      message: 'Claude Code rate limit reached. Please wait until the provider limit resets.',
      code: 'rate_limited',
      httpStatus: 429,
      retryAt: expected,
    });
  });

  it('says of the limit what the tool says', () => {
    const text = 'Session limit reached, resets 3pm';
    const output = { status: 429, error: 'rate_limit', message: { content: [{ text }] } };
    expect(explain(JSON.stringify(output)).message).toBe(`Claude Code: ${text}`);
  });

  it.each([
    [event({ status: 'allowed', resetsAt }), '', 'No additional error details were returned.'],
    ['model:\n{"error":{"message":"{\\"error\\":\\"busy\\"}"}}', 'later', 'busy'],
    ['', 'read 4015 rows', 'read 4015 rows'],
    [
      '{"type":"assistant","error":"billing_error"}\n{"is_error":true,"result":"Credit balance is too low"}',
      '',
      'Credit balance is too low',
    ],
    ['{"type":"assistant","error":"unknown"}', '', 'No additional error details were returned.'],
    ['', 'OpenAI Codex v1\nuser\nThe prompt', 'No additional error details were returned.'],
    ['', `ERROR: retry\nERROR: ${'x'.repeat(900)}\ndone`, `${'x'.repeat(299)}…`],
  ])('gives its last reason: %j, %j', (stdout, stderr, reason) => {
    const error = explain(stdout, stderr);
    expect(error).toMatchObject({ message: `Claude Code exited with code 1. ${reason}` });
    expect(error.code).toBeUndefined();
  });

  it.each(['claude', 'codex'] as const)('%s is signed in to by its own command', (provider) => {
    const error = explain('', 'HTTP 401', provider);
    expect(error).toMatchObject({ code: 'authentication_failed', httpStatus: 401 });
    expect(error.message.includes('claude auth login')).toBe(provider === 'claude');
  });
});

describe('a draft', () => {
  function stream(isStructured: boolean) {
    const onProgress = vi.fn<(event: AnswerProgressEvent) => void>();
    const streamer = createAnswerStreamer({
      responseSchema: isStructured ? {} : null,
      onProgress,
    });
    const read = () => onProgress.mock.calls.map(([{ content }]) => content).join('');
    return { streamer, read };
  }

  it('is shown letter by letter, and nothing around it', () => {
    const { streamer, read } = stream(true);
    for (const letter of `Wait <<<${DRAFT_BEGIN}Up <<5%${DRAFT_END}{"a":1}`) streamer.text(letter);
    expect(read()).toBe('Up <<5%');
  });

  it('may stand between lines', () => {
    const { streamer, read } = stream(true);
    for (const line of ['Wait', ` ${DRAFT_BEGIN} `, 'Up', DRAFT_END, '{}']) streamer.line(line);
    expect(read()).toBe('Up\n');
  });

  it('is no part of a chat, whose lines are shown but for noise', () => {
    const { streamer, read } = stream(false);
    expect(streamer.hasStreamed).toBe(false);
    for (const line of ['', 'codex', '# Plan', '', '  - \u001b[1mBuy\u001b[0m', DRAFT_BEGIN]) {
      streamer.line(line);
    }
    expect([read(), streamer.hasStreamed]).toEqual(['# Plan\n\n  - Buy\n', true]);
  });
});

const markers = createToolCallMarkers('c0ffee');
const { begin, end } = markers;
const quote = `${begin}{"a":1}${end}`.replaceAll('c0ffee', 'other');

test.each([
  ['text around calls', `Hi${begin}[1]${end} you <<`, 'Hi you <<'],
  ['two blocks', `${begin}1${end}-${begin}2${end}`, '-'],
  ['a block without an end', `Hi ${begin}{"a":1}<<<END`, 'Hi '],
  ['a quoted block', `Hi ${quote}${begin}1${end}`, `Hi ${quote}`],
  ['JSON', ' \n{"toolCalls":[]}', ' \n{"toolCalls":[]}'],
])('of a chat the user sees the text: %s', (_what, text, visible) => {
  for (const size of [1, 20, 1000]) {
    const filter = createWatchlistCopilotToolCallBlockFilter(markers);
    const shown: string[] = [];
    for (let at = 0; at < text.length; at += size)
      shown.push(...filter.push(text.slice(at, at + size)));
    shown.push(...filter.flush());
    expect([size, shown.join('')]).toEqual([size, visible]);
  }
});

test.each([
  [{ delta: ' Reading ' }, ' Reading '],
  [{ delta: ' ', item: { summary: ['Look', { text: 'ing' }] } }, 'Looking'],
  [{ text: '[1, 2]' }, ''],
  [{ text: 'tokens used' }, ''],
  [{ text: DRAFT_END }, ''],
  [null, ''],
])('of %j the user is told %j', (params, expected) => {
  expect(readProgressText(params)).toBe(expected);
});

test.each([
  ['**Reading the chart**\n\nIt `rises`.', 'Reading the chart. It rises.'],
  ['**Reading th', 'Reading th'],
  ['Done.**Checking orders.**', 'Done. Checking orders.'],
])('the progress %j reads %j', (markdown, text) => {
  expect(toSentences(markdown)).toBe(text);
});
