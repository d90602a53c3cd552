/*
 * Checks how raw output of the agent tools turns into answers, errors and streamed text. Most
 * suites are tables of cases whose first column completes the test name. The parsers take a whole
 * output at once, while the streamer and the tool-call filter keep state between calls, so their
 * tests build a fresh instance for each run and feed it in pieces. The expected values also pin
 * down precedence, such as which of several answers wins and which lines count as noise.
 */
import { describe, expect, it, test, vi } from 'vitest';
import type { AiProviderId } from '../../shared/ai-providers';
import type { AnswerProgressEvent } from '../../shared/copilot-messages';
import { explainExit } from './agent-failure';
import { parseWatchlistCopilotJson, findTextAnswer } from './agent-output';
import { createAnswerStreamer } from './answer-streamer';
import { readProgressText, toSentences } from './progress-text';
import { createToolCallMarkers, DRAFT_BEGIN, DRAFT_END } from './stream-markers';
import { createWatchlistCopilotToolCallBlockFilter } from './tool-call-filter';

/**
 * Takes `unknown` so that a case can also build an object whose `assistantMessage` isn't a string,
 * as `answer(null)` does below.
 */
const answer = (assistantMessage: unknown) => JSON.stringify({ assistantMessage });

describe('parseWatchlistCopilotJson', () => {
  // The order of candidates decides these cases: the whole text, then fences, then outermost
  // objects, with later ones first. In the third case the objects are tried as `{"other":1}`, B,
  // A. The first has no `assistantMessage`, so B wins. A nested answer is never a candidate of its
  // own, which is why the last case returns A.
  it.each([
    ['without other text', answer('A'), 'A'],
    ['with terminal colors', `\u001b[32m${answer('A')}\u001b[0m`, 'A'],
    ['after an earlier one', `${answer('A')} then ${answer('B')} {"other":1}`, 'B'],
    [
      'in a code fence, preferred to others',
      `\`\`\`json\n${answer('A')}\n\`\`\`\n${answer('B')}`,
      'A',
    ],
    ['with braces and quotes in its text', `So: ${answer('a "}" \\ b')}.`, 'a "}" \\ b'],
    ['after an unmatched quote', `The 5" screen } says ${answer('A')}`, 'A'],
    [
      'that contains another one',
      `x {"assistantMessage":"A","draft":{"assistantMessage":"B"}}`,
      'A',
    ],
  ])('finds an answer %s', (_case, output, expected) => {
    expect(parseWatchlistCopilotJson(output)?.assistantMessage).toBe(expected);
  });

  // The third input loses its closing brace to `slice`, so the depth never returns to 0 and no
  // object is found. In the last one, the first quote is ignored outside braces, nine braces open,
  // and the final quote starts a string that never ends.
  it.each(['', 'text', `[${answer('A')}`.slice(0, -1), answer(null), `"${'{'.repeat(9)}"`])(
    'returns null for %j',
    (output) => expect(parseWatchlistCopilotJson(output)).toBeNull(),
  );
});

// An event of a skipped type, such as `turn.completed` or `reasoning`, neither replaces the answer
// nor becomes part of it. A line like `42` is valid JSON but no record, so it counts as plain text
// and replaces the event before it.
test.each([
  ['consecutive lines', '# Plan\n\n1. Buy\n   - 10 TSLA\n', '# Plan\n\n1. Buy\n   - 10 TSLA'],
  ['text without log lines', 'Buy\ntokens used\n2026-01-05T14:30:00Z WARN slow\n--------', 'Buy'],
  ['text without reasoning events', 'Buy\n{"item":{"type":"reasoning","text":"Hm"}}', 'Buy'],
  [
    'the text of the last event',
    'Old\n{"item":{"text":"Buy"}}\r\n{"type":"turn.completed","text":"x"}',
    'Buy',
  ],
  ['the text after an event', '{"item":{"text":"Old"}}\n42', '42'],
])('findTextAnswer returns %s', (_case, output, expected) => {
  expect(findTextAnswer('claude', output)).toBe(expected);
});

// For Gemini, a line is an event only if its type is `message` and it has a role. The line
// `{"type":"message"}` in the third case has no role, so it must stay in the answer.
test.each([
  '{"assistantMessage":"A","toolCalls":[]}',
  'So:\n```json\n{"text":"Buy"}\n```\nWhen?',
  'Buy\n<<<CALLS>>>\n{"toolCalls":[\n{"type":"message"}\n]}\n<<<END>>>',
])('keeps JSON in the plain text printed by Gemini: %j', (answer) => {
  expect(findTextAnswer('gemini', answer)).toBe(answer);
});

describe('explainExit', () => {
  // Defaults to Claude Code and an empty stderr. The exit code is 1 throughout, which the expected
  // messages below repeat.
  const explain = (stdout: string, stderr = '', provider: AiProviderId = 'claude') =>
    explainExit({ provider, exitCode: 1, stdout, stderr });
  // The same instant as `retryAt`, in Unix seconds. The cases pass it as it is and multiplied by
  // 1000, and both must give the same ISO time.
  const resetsAt = 1_767_625_200;
  const retryAt = '2026-01-05T15:00:00.000Z';
  const event = (info: object) =>
    JSON.stringify({ type: 'rate_limit_event', rate_limit_info: info });

  // The second event has no status and still counts as a limit, whereas the `allowed` event
  // further down doesn't. A reset time that can't be read, such as "soon", leaves `retryAt` null
  // but keeps the code.
  it.each([
    ['an event with its reset time in seconds', event({ status: 'rejected', resetsAt }), retryAt],
    ['an event with its reset time in milliseconds', event({ resetsAt: resetsAt * 1000 }), retryAt],
    ['the error type', '{"error":{"type":"rate_limit_error"}}', null],
    ['the status code', '{"statusCode":429,"resetsAt":"soon"}', null],
  ])('detects a rate limit by %s', (_case, output, expected) => {
    expect(explain(output)).toMatchObject({
      message: 'Claude Code rate limit reached. Please wait until the provider limit resets.',
      code: 'rate_limited',
      httpStatus: 429,
      retryAt: expected,
    });
  });

  // The tool's own text is more precise than the general message, so it is kept and only prefixed
  // with the tool's name.
  it('uses the message of the tool for a rate limit', () => {
    const text = 'Session limit reached, resets 3pm';
    const output = { status: 429, error: 'rate_limit', message: { content: [{ text }] } };
    expect(explain(JSON.stringify(output)).message).toBe(`Claude Code: ${text}`);
  });

  // None of these may be taken for a known failure: `4015` contains 401 but isn't that status. In
  // the second case the message is itself JSON and is unwrapped to `busy`, which wins over the
  // text in stderr. The 900 letters are cut to 299 plus an ellipsis, 300 characters in total.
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
  ])('returns the last reason in the output: %j, %j', (stdout, stderr, reason) => {
    const error = explain(stdout, stderr);
    expect(error).toMatchObject({ message: `Claude Code exited with code 1. ${reason}` });
    // Without a code, `explainExit` takes its general branch, the one that puts the exit code
    // before the reason.
    expect(error.code).toBeUndefined();
  });

  // A bare status in stderr is enough for both tools, but the sign-in command in the message must
  // fit the tool that failed.
  it.each(['claude', 'codex'] as const)('%s gets its own sign-in instructions', (provider) => {
    const error = explain('', 'HTTP 401', provider);
    expect(error).toMatchObject({ code: 'authentication_failed', httpStatus: 401 });
    expect(error.message.includes('claude auth login')).toBe(provider === 'claude');
  });
});

describe('createAnswerStreamer', () => {
  // The streamer only tests whether a schema is present, so an empty object selects the structured
  // mode and null the chat mode.
  function stream(isStructured: boolean) {
    const onProgress = vi.fn<(event: AnswerProgressEvent) => void>();
    const streamer = createAnswerStreamer({
      responseSchema: isStructured ? {} : null,
      onProgress,
    });
    // Joining is enough here because these tests never interrupt a message. A replacing event
    // would have to reset the text instead.
    const read = () => onProgress.mock.calls.map(([{ content }]) => content).join('');
    return { streamer, read };
  }

  it('streams only the text between the draft markers, even letter by letter', () => {
    const { streamer, read } = stream(true);
    // One character per call splits both markers at every position. The stray `<<<` before the
    // first marker must not hide it, and the `<<5%` in the draft must come through although it may
    // look like the start of a marker.
    for (const letter of `Wait <<<${DRAFT_BEGIN}Up <<5%${DRAFT_END}{"a":1}`) streamer.text(letter);
    expect(read()).toBe('Up <<5%');
  });

  // A line that holds just a marker is pushed trimmed and without its line break, so the draft
  // starts directly with `Up`. Ordinary lines keep their break.
  it('accepts draft markers on separate lines', () => {
    const { streamer, read } = stream(true);
    for (const line of ['Wait', ` ${DRAFT_BEGIN} `, 'Up', DRAFT_END, '{}']) streamer.line(line);
    expect(read()).toBe('Up\n');
  });

  // The first blank line is dropped since nothing has been shown yet, while the one after the
  // heading separates paragraphs and stays. Colors go, but the indentation of the list item must
  // survive.
  it('streams all lines of a chat except log lines and markers', () => {
    const { streamer, read } = stream(false);
    expect(streamer.shownText).toBe('');
    for (const line of ['', 'codex', '# Plan', '', '  - \u001b[1mBuy\u001b[0m', DRAFT_BEGIN]) {
      streamer.line(line);
    }
    const text = '# Plan\n\n  - Buy\n';
    expect([read(), streamer.shownText]).toEqual([text, text]);
  });
});

const markers = createToolCallMarkers('c0ffee');
const { begin, end } = markers;
/**
 * A complete block with a different key, as an answer might quote it. The filter must leave it
 * visible.
 */
const quote = `${begin}{"a":1}${end}`.replaceAll('c0ffee', 'other');

// An unclosed block stays hidden to the end, even after `flush`. A trailing `<<` that never
// becomes a marker must still be shown.
test.each([
  ['text around calls', `Hi${begin}[1]${end} you <<`, 'Hi you <<'],
  ['two blocks', `${begin}1${end}-${begin}2${end}`, '-'],
  ['an unclosed block', `Hi ${begin}{"a":1}<<<END`, 'Hi '],
  ['a block with another key', `Hi ${quote}${begin}1${end}`, `Hi ${quote}`],
  ['JSON without markers', ' \n{"toolCalls":[]}', ' \n{"toolCalls":[]}'],
])('the tool-call filter returns the visible text: %s', (_case, text, visible) => {
  // The visible text must not depend on how the text is cut up: size 1 splits every marker. The
  // size is part of the compared value so that a failed assertion shows which one broke.
  for (const size of [1, 20, 1000]) {
    const filter = createWatchlistCopilotToolCallBlockFilter(markers);
    const shown: string[] = [];
    for (let at = 0; at < text.length; at += size)
      shown.push(...filter.push(text.slice(at, at + size)));
    // Releases text that the filter may still hold back as a possible start of a marker.
    shown.push(...filter.flush());
    expect([size, shown.join('')]).toEqual([size, visible]);
  }
});

// A blank delta falls through to the item's summary, whose parts may be strings or objects with a
// `text`. JSON, log lines and markers give an empty string, which callers treat as no progress.
test.each([
  [{ delta: ' Reading ' }, ' Reading '],
  [{ delta: ' ', item: { summary: ['Look', { text: 'ing' }] } }, 'Looking'],
  [{ text: '[1, 2]' }, ''],
  [{ text: 'tokens used' }, ''],
  [{ text: DRAFT_END }, ''],
  [null, ''],
])('readProgressText(%j) returns %j', (params, expected) => {
  expect(readProgressText(params)).toBe(expected);
});

// The second case is a heading cut off in the middle, which occurs because the progress is
// converted again after each chunk.
test.each([
  ['**Reading the chart**\n\nIt `rises`.', 'Reading the chart. It rises.'],
  ['**Reading th', 'Reading th'],
  ['Done.**Checking orders.**', 'Done. Checking orders.'],
])('toSentences(%j) returns %j', (markdown, text) => {
  expect(toSentences(markdown)).toBe(text);
});
