/**
 * The Codex CLI: `exec` for one answer, `app-server` for a conversation, `debug models`, `update`.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { createAnswer } from './answers/index.js';
import { serveConversation } from './codex-app-server.js';
import { findCodexFailure, findFailure, listCodexRetries } from './failures.js';
import { saveStrategyInfographic } from './infographic.js';
import { begin, fail, hang, readInput, readOptions } from './run.js';
import { findSchemaFault } from './schema.js';

const VERSION = '99.0.0';

const efforts = ['low', 'medium', 'high', 'xhigh'];

/** Like the real list, it still contains a retired model, with its successor. */
const models = [
  ['gpt-5.5', 'GPT-5.5', 'list', efforts, { model: 'gpt-6-sol' }],
  ['gpt-6-sol', 'GPT-6 Sol', 'list', [...efforts, 'ultra', 'persistent']],
  ['gpt-6-mini', 'GPT-6 Mini', 'list', efforts],
  ['gpt-6-review', 'GPT-6 Review', 'hide', efforts],
].map(([slug, name, visibility, levels, upgrade = null]) => ({
  slug,
  display_name: `${name} (demo)`,
  description: 'Answers of the demo, without a model behind them.',
  visibility,
  default_reasoning_level: 'medium',
  supported_reasoning_levels: levels.map((effort) => ({
    effort,
    description: `${effort} reasoning`,
  })),
  upgrade,
}));

/**
 * `flags` stand alone, and `values` take the next argument. Any other word with a leading dash
 * makes `readOptions` throw, which ends the program with exit code 2.
 */
const grammar = {
  flags: [
    '--search',
    '--json',
    '--skip-git-repo-check',
    '--ephemeral',
    '--dangerously-bypass-approvals-and-sandbox',
    '--version',
    '--help',
  ],
  values: ['-m', '-c', '-o', '-s', '--sandbox', '--output-schema', '--listen'],
};

/**
 * Answers one prompt from standard input. With `--json`, standard output carries one event per
 * line; without it, just the answer, while the banner and errors go to standard error.
 */
async function execute(args, options, traits) {
  // `readOptions` collects a list for each option, because `-c` may be repeated. Here the first
  // value counts, and a missing option gives `undefined`.
  const [schemaFile] = options['--output-schema'] ?? [];
  const [answerFile] = options['-o'] ?? [];
  const isJson = '--json' in options;
  const report = (event) => isJson && console.log(JSON.stringify(event));

  // `--search` has to precede the subcommand: in `exec --search -` its index 1 exceeds 0, so the
  // call fails. Without the option the index is -1, which passes.
  if (args.indexOf('--search') > args.indexOf('exec')) {
    return fail("unexpected argument '--search' found", 2);
  }
  // A value needs its double quotes: `a.b="high"` passes, `a.b=high` ends with exit code 2.
  for (const setting of options['-c'] ?? []) {
    if (!/^[\w.]+="[^"]*"$/.test(setting)) return fail(`invalid setting: ${setting}`, 2);
  }
  const schema = schemaFile && JSON.parse(readFileSync(schemaFile, 'utf8'));
  const prompt = await readInput();
  report({ type: 'thread.started', thread_id: 'demo' });
  const [model = 'gpt-6-sol'] = options['-m'] ?? [];
  // Appears in successful calls too, so text on standard error alone doesn't mean failure.
  console.error('WARNING: proceeding, even though we could not update PATH');
  const banner = [`OpenAI Codex v${VERSION}`, '--------', `model: ${model}`, '--------'];
  if (!isJson) console.error([...banner, 'user', prompt].join('\n'));

  const schemaFault = schema && findSchemaFault(schema);
  if (schemaFault) return fail(`ERROR: invalid_json_schema: ${schemaFault}`);
  const failure = findCodexFailure(traits, model);
  const reportError = (message) =>
    isJson ? report({ type: 'error', message }) : console.error(`ERROR: ${message}`);
  listCodexRetries(traits, failure).forEach(reportError);
  // Comes after the retry messages, so an offline call reports them and then waits.
  if (traits.has('hang') || traits.has('offline')) await hang();
  if (failure) {
    reportError(failure.message);
    report({ type: 'turn.failed', error: { message: failure.message } });
    // `fail` only sets the exit code and lets pending output drain, so the `return` is what keeps
    // an answer from following.
    return fail(isJson ? '' : 'tokens used\n0');
  }

  const mayWrite =
    options['--sandbox']?.[0] === 'workspace-write' ||
    '--dangerously-bypass-approvals-and-sandbox' in options;
  // The infographic yields `undefined` unless the prompt asks for an image, and only then is an
  // answer created. Its message about a read-only sandbox counts as the answer.
  const answer =
    saveStrategyInfographic(prompt, mayWrite) ?? (await createAnswer({ prompt, schema }, traits));
  // Without an answer the file isn't written, though the turn still completes with exit code 0.
  if (answerFile && answer) writeFileSync(answerFile, answer);
  report({ type: 'item.completed', item: { type: 'agent_message', text: answer } });
  report({ type: 'turn.completed' });
  if (!isJson && answer) console.log(answer);
  if (traits.has('linger')) await hang();
}

async function main() {
  const traits = begin('codex');
  const args = process.argv.slice(2);
  const { options, words } = readOptions(args, grammar);
  if ('--version' in options) return console.log(`codex-cli ${VERSION}`);
  if ('--help' in options) return console.log('codex [exec | app-server | debug models | update]');

  // A lone dash counts as a word, so `exec -` is the accepted form and plain `exec` is
  // unrecognized. The value of an option such as `--listen` isn't among the words.
  const command = words.join(' ');
  if (command === 'exec -') return execute(args, options, traits);
  if (command === 'app-server') return serveConversation(traits);
  if (command === 'update') return console.log('The demo is up to date.');
  if (command === 'debug models') {
    // No model is chosen here, so the rejection of retired models in `findCodexFailure` doesn't
    // apply.
    const failure = findFailure('codex', traits);
    return failure ? fail(failure.message) : console.log(JSON.stringify({ models }));
  }
  return fail(`unrecognized subcommand '${command}'`, 2);
}

await main().catch((error) => fail(`error: ${error.message}`, 2));
