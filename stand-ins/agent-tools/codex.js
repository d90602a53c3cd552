/** Codex: `exec` for one answer, `app-server` for a conversation, `debug models`, `update`. */
import { readFileSync, writeFileSync } from 'node:fs';
import { createAnswer } from './answers/index.js';
import { serveConversation } from './codex-app-server.js';
import { findFailure } from './failures.js';
import { saveStrategyInfographic } from './picture.js';
import { begin, fail, hang, readInput, readOptions } from './run.js';
import { findSchemaFault } from './schema.js';

const VERSION = '99.0.0';

const levels = ['low', 'medium', 'high', 'xhigh'].map((effort) => ({
  effort,
  description: `${effort} reasoning`,
}));

const models = [
  ['gpt-5.5', 'GPT-5.5', 'list'],
  ['gpt-5.4-mini', 'GPT-5.4 Mini', 'list'],
  ['gpt-5.5-review', 'GPT-5.5 Review', 'hide'],
].map(([slug, name, visibility]) => ({
  slug,
  display_name: `${name} (demo)`,
  description: 'Answers of the demo, without a model behind them.',
  visibility,
  default_reasoning_level: 'medium',
  supported_reasoning_levels: levels,
}));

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

async function execute(args, options, traits) {
  const [schemaFile] = options['--output-schema'] ?? [];
  const [answerFile] = options['-o'] ?? [];
  const isJson = '--json' in options;
  const report = (event) => isJson && console.log(JSON.stringify(event));

  if (args.indexOf('--search') > args.indexOf('exec')) {
    return fail("unexpected argument '--search' found", 2);
  }
  for (const setting of options['-c'] ?? []) {
    if (!/^[\w.]+="[^"]*"$/.test(setting)) return fail(`invalid setting: ${setting}`, 2);
  }
  const schema = schemaFile && JSON.parse(readFileSync(schemaFile, 'utf8'));
  const prompt = await readInput();
  report({ type: 'thread.started', thread_id: 'demo' });
  console.error('OpenAI Codex\n--------\nsession id:');

  const schemaFault = schema && findSchemaFault(schema);
  if (schemaFault) return fail(`invalid_json_schema: ${schemaFault}`);
  if (traits.has('hang')) await hang();
  const failure = findFailure(traits);
  if (failure) {
    report({ type: 'error', status: failure.status, message: failure.message });
    return fail(`ERROR: ${failure.message}`);
  }

  const mayWrite =
    options['--sandbox']?.[0] === 'workspace-write' ||
    '--dangerously-bypass-approvals-and-sandbox' in options;
  const answer =
    saveStrategyInfographic(prompt, mayWrite) ?? createAnswer({ prompt, schema }, traits);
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

  const command = words.join(' ');
  if (command === 'exec -') return execute(args, options, traits);
  if (command === 'app-server') return serveConversation(traits);
  if (command === 'update') return console.log('The demo is up to date.');
  if (command === 'debug models') {
    const failure = findFailure(traits);
    return failure ? fail(failure.message) : console.log(JSON.stringify({ models }));
  }
  return fail(`unrecognized subcommand '${command}'`, 2);
}

await main().catch((error) => fail(`error: ${error.message}`, 2));
