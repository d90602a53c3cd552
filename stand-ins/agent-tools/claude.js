/** Claude Code in print mode: plain text, a JSON envelope or a stream of JSON lines. */
import { randomUUID } from 'node:crypto';
import { createAnswer } from './answers/index.js';
import { findFailure, LIMIT_SECONDS, RETRIES } from './failures.js';
import { begin, fail, hang, readInput, readOptions, writeInPieces } from './run.js';

const VERSION = '99.0.0';

const help = `Usage: claude [options] [command] [prompt]

  -p, --print             Print the response and exit
  --model <model>         An alias for the latest model ('fable', 'opus', 'sonnet' or 'haiku')
                          or a full name ('claude-sonnet-4-6')
  --effort <level>        low, medium, high, xhigh or max
  --version               Print the version
`;

/**
 * Flags count by their presence alone, which print and main test with "in". For the others, the
 * code reads the first entry of a list of values.
 */
const grammar = {
  flags: [
    '-p',
    '--print',
    '--verbose',
    '--include-partial-messages',
    '--no-session-persistence',
    '--version',
    '--help',
  ],
  values: [
    '--input-format',
    '--output-format',
    '--model',
    '--effort',
    '--tools',
    '--allowedTools',
    '--permission-mode',
    '--json-schema',
  ],
};

/**
 * Options that aren't listed here, such as --model, pass without a check of their value.
 */
const allowed = {
  '--input-format': ['text', 'stream-json'],
  '--output-format': ['text', 'json', 'stream-json'],
  '--effort': ['low', 'medium', 'high', 'xhigh', 'max'],
  '--permission-mode': ['default', 'acceptEdits', 'plan', 'bypassPermissions'],
};

function findMistake(options) {
  for (const [name, choices] of Object.entries(allowed)) {
    const value = options[name]?.[0];
    if (value !== undefined && !choices.includes(value)) {
      return `option '${name}' argument '${value}' is invalid. Allowed: ${choices.join(', ')}.`;
    }
  }
  // Checked after the choices, so a misspelt format is reported as invalid first.
  if (options['--output-format']?.[0] === 'stream-json' && !('--verbose' in options)) {
    return 'When using --print, --output-format=stream-json requires --verbose';
  }
  return undefined;
}

/**
 * Each event that leaves this program carries the same session id, also inside the list that
 * sendResult prints.
 */
const sign = (event) => ({ ...event, session_id: 'demo' });
const send = (event) => console.log(JSON.stringify(sign(event)));

const sendEvent = (event) => send({ type: 'stream_event', event });

function sendRetry(status, error) {
  const retry = { attempt: 1, max_retries: RETRIES, error_status: status, error };
  send({ type: 'system', subtype: 'api_retry', ...retry });
}

/** A request that fails after its first words. */
function breakOff() {
  // Starts a message, sends a few words and then abandons them. The real answer follows with a
  // message_start of its own, so a reader must discard this text rather than add to it.
  sendEvent({ type: 'message_start', message: { role: 'assistant' } });
  const delta = { type: 'text_delta', text: 'These words were lost' };
  sendEvent({ type: 'content_block_delta', index: 0, delta });
  // Uses send instead of sendEvent because abandoned_blocks stands beside the event, not inside
  // it.
  send({
    type: 'stream_event',
    event: { type: 'message_stop' },
    abandoned_blocks: { from_block_index: 0 },
  });
  sendRetry(null, 'unknown');
}

/** With "verbose" in the tool's own settings, a JSON answer is the list of all events. */
function sendResult(result, isVerbose) {
  const event = { type: 'result', ...result };
  const start = { type: 'system', subtype: 'init', cwd: process.cwd() };
  // The list goes out as one line of JSON, with each event signed separately.
  if (isVerbose) console.log(JSON.stringify([start, event].map(sign)));
  else send(event);
}

/**
 * Each format shows a failure in its own way: text prints just the message, JSON sends one result,
 * and the stream first sends the retry, the limit and an assistant message, as far as they apply,
 * before that result.
 */
function sendFailure(format, isVerbose, { kind, message, status, info, isRetried }) {
  if (format === 'text') return console.log(message);
  if (format === 'stream-json') {
    if (isRetried) sendRetry(status, info);
    if (kind === 'rate-limit') {
      // Date.now() counts milliseconds, while resetsAt is in whole seconds.
      const resetsAt = Math.floor(Date.now() / 1000) + LIMIT_SECONDS;
      send({ type: 'rate_limit_event', rate_limit_info: { status: 'rejected', resetsAt } });
    }
    const content = [{ type: 'text', text: message }];
    send({ type: 'assistant', error: info, message: { role: 'assistant', content } });
  }
  return sendResult({ is_error: true, api_error_status: status, result: message }, isVerbose);
}

/**
 * With pieces, the text goes out twice: as deltas and then as one complete message. Waiting for
 * the last piece keeps that order. Without pieces, only the complete message is sent.
 */
async function streamAnswer(answer, withPieces) {
  if (withPieces) {
    sendEvent({ type: 'message_start', message: { role: 'assistant' } });
    sendEvent({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
    await writeInPieces(answer, (text) => {
      const delta = { type: 'text_delta', text };
      sendEvent({ type: 'content_block_delta', index: 0, delta });
    });
  }
  const message = {
    id: randomUUID(),
    role: 'assistant',
    content: [{ type: 'text', text: answer }],
  };
  send({ type: 'assistant', message });
}

async function streamTurn(answer, withPieces, traits) {
  if (traits.has('own-tool')) {
    await streamAnswer('I will look it up.', withPieces);
    const call = { type: 'tool_use', id: 'call-1', name: 'WebSearch', input: {} };
    // The text before it was block 0 of the message, so the tool call is block 1.
    if (withPieces) sendEvent({ type: 'content_block_start', index: 1, content_block: call });
    send({ type: 'assistant', message: { role: 'assistant', content: [call] } });
  }
  // Without partial messages, a reader would never see the lost words, so there is nothing to
  // break off.
  if (traits.has('reconnect') && withPieces) breakOff();
  await streamAnswer(answer, withPieces);
}

async function print(options, traits) {
  const mistake = findMistake(options);
  if (mistake) return fail(`Error: ${mistake}`);
  const format = options['--output-format']?.[0] ?? 'text';
  // The trait changes only the JSON format; the stream sends its events one by one anyway.
  const isVerbose = format === 'json' && traits.has('verbose');
  const schemaText = options['--json-schema']?.[0];
  // A malformed schema throws here, before the input is read, and ends in the catch at the bottom.
  const schema = schemaText && JSON.parse(schemaText);
  const prompt = await readInput();

  // The init event must come before all others, including the retry that the offline trait sends.
  if (format === 'stream-json') send({ type: 'system', subtype: 'init', cwd: process.cwd() });
  if (format === 'stream-json' && traits.has('offline')) sendRetry(null, 'unknown');
  // Comes before the search for a failure, so these two traits take precedence over one.
  if (traits.has('hang') || traits.has('offline')) await hang();
  const failure = findFailure('claude', traits);
  if (failure) {
    sendFailure(format, isVerbose, failure);
    // Setting the code instead of calling process.exit lets Node finish writing the output first.
    process.exitCode = 1;
    return undefined;
  }

  const isStreamed = format === 'stream-json';
  const answer = await createAnswer({ prompt, schema, isStreamed }, traits);
  // Adds no line break, unlike console.log, so the output is exactly the answer.
  if (format === 'text') process.stdout.write(answer);
  else {
    if (isStreamed) await streamTurn(answer, '--include-partial-messages' in options, traits);
    // With a schema, the answer can still be a refusal, an empty string or broken JSON. Checking
    // both ends keeps those of createAnswer away from JSON.parse, and they go out as plain result
    // text without structured_output.
    const isObject = schema && answer.startsWith('{') && answer.endsWith('}');
    const structured = isObject ? { structured_output: JSON.parse(answer) } : {};
    sendResult({ is_error: false, result: answer, ...structured }, isVerbose);
  }
  // The answer is complete by now, but the process stays.
  return traits.has('linger') ? hang() : undefined;
}

async function main() {
  const traits = begin('claude');
  const { options, words } = readOptions(process.argv.slice(2), grammar);
  // These three exits come before the print mode, so they work without reading any input, even
  // next to -p.
  if ('--version' in options) return console.log(`${VERSION} (Claude Code)`);
  if ('--help' in options) return process.stdout.write(help);
  if (words[0] === 'update') return console.log('The demo is up to date.');
  if ('-p' in options || '--print' in options) return print(options, traits);
  return fail('The demo answers only in print mode (-p).');
}

// Turns an error thrown anywhere above, such as one from JSON.parse, into a one-line message
// instead of a stack trace.
await main().catch((error) => fail(`error: ${error.message}`));
