/** The Antigravity CLI, which runs the Gemini models: one prompt, one printed answer. */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createAnswer } from './answers/index.js';
import { findFailure } from './failures.js';
import { begin, fail, hang, readOptions, record, writeInPieces } from './run.js';

const VERSION = '99.0.0';

/**
 * Options under `values` take an argument and arrive as arrays, hence the `[0]` where only one is
 * expected.
 */
const grammar = {
  flags: ['--dangerously-skip-permissions', '--sandbox', '--version', '--help'],
  values: ['--log-file', '--add-dir', '--model', '--print-timeout', '--prompt'],
};

/** A long prompt is passed as a file, which the tool reads only from an allowed folder. */
function readPrompt(text, folders) {
  // The path ends at the first ".md" before a space or the end: "file: /tmp/a/prompt.md Follow
  // it." gives "/tmp/a/prompt.md". Any other text is itself the prompt.
  const file = /^Read the complete prompt from this file: (.+?\.md)(?:\s|$)/.exec(text)?.[1];
  if (!file) return text;
  // A relative path that starts with ".." leaves the folder: from /tmp/a the file is "prompt.md",
  // from /work it is "../tmp/a/prompt.md". Without `--add-dir` there are no folders, so every file
  // is refused.
  const isOpen = folders.some((folder) => !path.relative(folder, file).startsWith('..'));
  if (!isOpen) throw new Error(`${file} lies outside the workspace.`);
  return readFileSync(file, 'utf8');
}

/** The tool's transcript, which contains the answer even if nothing was printed. */
function keepTranscript(conversation, answer) {
  const logs = path.join('brain', conversation, '.system_generated', 'logs');
  const folder = path.join(homedir(), '.gemini', 'antigravity-cli', logs);
  const model = { source: 'MODEL', type: 'PLANNER_RESPONSE' };
  // Only the third line holds the answer. The model's lines around it differ by `tool_calls` or by
  // their status, so a reader can't simply take the last line.
  const lines = [
    { source: 'USER', status: 'DONE', type: 'USER_INPUT', content: 'The question.' },
    { ...model, status: 'DONE', content: 'I look it up.', tool_calls: [{ name: 'search' }] },
    { ...model, status: 'DONE', content: answer },
    { ...model, status: 'RUNNING', content: 'Anything else?' },
  ];
  mkdirSync(folder, { recursive: true });
  const text = lines.map((line) => `${JSON.stringify(line)}\n`).join('');
  writeFileSync(path.join(folder, 'transcript_full.jsonl'), text);
}

/** A retired model, or a model id without its reasoning effort. */
const refusedModel = /3\.5[ -]flash|^gemini-[\d.]+-(flash|pro)$/i;

/** On its own timeout, the tool prints what it has and exits with 0. */
async function waitUntilTimeout(limit) {
  const forever = hang();
  // The limit is in seconds and may carry a unit, which `parseInt` ignores: "90s" waits 90,000 ms.
  // Without a limit, the tool never gives up.
  await (limit ? wait(parseInt(limit) * 1000) : forever);
  // Exits in the callback, once the text is written. The wait below keeps `print` from going on to
  // a full answer meanwhile.
  process.stdout.write('So far I', () => process.exit(0));
  await forever;
}

async function print(options, traits) {
  const prompt = readPrompt(options['--prompt'][0], options['--add-dir'] ?? []);
  record({ input: prompt });
  const conversation = randomUUID();
  const [logFile] = options['--log-file'] ?? [];
  // Written before anything can fail or hang, so that a caller can find the conversation in any
  // case.
  if (logFile) writeFileSync(logFile, `Print mode: conversation=${conversation}\n`);

  const [model = ''] = options['--model'] ?? [];
  // "gemini-3.1-pro" is refused for its missing effort, "gemini-3.1-pro-high" is not.
  if (refusedModel.test(model)) return fail(`Error: unknown model "${model}"`);
  if (traits.has('hang') || traits.has('offline')) {
    await waitUntilTimeout(options['--print-timeout']?.[0]);
  }
  const failure = findFailure('agy', traits);
  if (failure) return fail(failure.message);
  const answer = await createAnswer({ prompt, isStreamed: true }, traits);
  if (traits.has('transcript-only')) keepTranscript(conversation, answer);
  else await writeInPieces(answer, (piece) => process.stdout.write(piece));
  return traits.has('linger') ? hang() : undefined;
}

async function main() {
  const traits = begin('agy');
  const { options } = readOptions(process.argv.slice(2), grammar);
  if ('--version' in options) return console.log(VERSION);
  if ('--help' in options) return console.log('agy --prompt <text>');
  if ('--prompt' in options) return print(options, traits);
  return fail('The demo answers only a prompt (--prompt).');
}

// Errors from reading the options or the prompt file end up here too.
await main().catch((error) => fail(`error: ${error.message}`, 2));
