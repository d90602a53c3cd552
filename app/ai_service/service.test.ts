import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { installAgentToolStandIns, type AgentToolStandIns } from '../../stand-ins/agent-tools';
import { isProcessAlive } from '../../tests/helpers/is-process-alive';
import { createManualTimeout, MANUAL_TIMEOUT_MS } from '../../tests/helpers/manual-timeout';
import { APP_FILES_ROOT } from '../python-runtime';
import { explainFailure } from '../shared/errors';
import { AiIntegrationService } from './service';
import type { AiPromptRequest, AiRunRecord } from './types';

/**
 * Has line breaks and Hebrew letters, which must reach the tool unchanged.
 */
const prompt = 'Symbol: TSLA\nReference price: 250.5\n\nWhat do you see? מה קורה?';
const usageLimit = 'You have hit your usage limit. It resets in one hour.';
/**
 * The provider id, the tool name that `behave` expects, and the name shown in messages. For Gemini
 * all three differ.
 */
const tools = [
  ['codex', 'codex', 'Codex'],
  ['claude', 'claude', 'Claude Code'],
  ['gemini', 'agy', 'Gemini'],
] as const;
const schema = {
  type: 'object',
  additionalProperties: false,
  required: ['verdict', 'upFirst'],
  properties: { verdict: { type: 'string' }, upFirst: { type: 'number' } },
};

let agents: AgentToolStandIns;
let folder: string;
let temporaryFolder: string;
let runLogFile: string;
let service: AiIntegrationService;

beforeEach(() => {
  agents = installAgentToolStandIns();
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-ai-service-'));
  temporaryFolder = path.join(folder, 'tmp');
  mkdirSync(temporaryFolder);
  // `tmpdir()` follows `TMPDIR`, so the folders of the runs end up where the cleanup looks for
  // leftovers. `folder` was created before this and isn't among them.
  const env = { ...agents.env, HOME: folder, TMPDIR: temporaryFolder };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  runLogFile = path.join(folder, 'logs', 'runs.jsonl');
  service = new AiIntegrationService({ runLogFile });
});

/** No run may leave processes or temporary files behind. */
afterEach(async () => {
  // A tool without a child contributes its own pid twice, which keeps the list free of undefined.
  const pids = agents.readCalls().flatMap(({ pid, childPid }) => [pid, childPid ?? pid]);
  // Polls, because a killed process can take a moment to disappear.
  await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]));
  // Must come before `rmSync`, which would delete the leftovers along with the folder.
  expect(readdirSync(temporaryFolder)).toEqual([]);
  agents.stop();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/**
 * `request` is spread last, so a test can replace the prompt. `service` is read on each call and
 * is therefore the current test's instance.
 */
const ask = (provider: string, request: Partial<AiPromptRequest> = {}) =>
  service.runPrompt({ provider, prompt, ...request });

/** The arguments of the last call, with the path of the run's temporary folder as `…`. */
const readArguments = () =>
  agents
    .readCalls()
    .at(-1)
    ?.args.map((argument) => argument.replaceAll(/\S*\/nimbrel-\w+-\w+\//g, '…/'));

/**
 * Without `trimEnd`, the newline after the last record would add an empty piece that `JSON.parse`
 * rejects.
 */
const readLog = () =>
  readFileSync(runLogFile, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line) as AiRunRecord);

describe.each(tools)('%s', (provider, tool, name) => {
  it('answers from the app folder, without the API keys of brokers', async () => {
    vi.stubEnv('ALPACA_API_SECRET_KEY', 'hunter2');
    // Spaces and capitals must not matter: ` CODEX ` has to be recorded as `codex`.
    const answer = await ask(` ${provider.toUpperCase()} `);
    expect(answer.text).toContain('TSLA trades at 250.5');
    const [call] = agents.readCalls();
    expect(call).toMatchObject({ input: prompt, folder: APP_FILES_ROOT });
    expect(call?.variables).not.toContain('ALPACA_API_SECRET_KEY');
    // One run writes one line, equal to the record that the caller gets.
    expect(readLog()).toEqual([answer.run]);
    expect(answer.run).toMatchObject({ provider, status: 'completed', command: answer.command });
  });

  // The columns are the tool's behavior, the end of the message, the status and the details. The
  // pattern for `login` accepts a single line such as `Codex authentication failed. Run "codex
  // login" in a terminal to sign in.`
  it.each([
    ['login', 'exited with code 1', 502, expect.stringMatching(/^[\w ]+ failed\. Run "[^\n]+$/)],
    ['rate-limit', 'exited with code 1', 429, `${name}: ${usageLimit}`],
    ['fail', 'exited with code 1', 502, 'The model is overloaded.'],
  ] as const)(
    'reports the reason of a failure (%s), not the log',
    async (trait, end, httpStatus, details: unknown) => {
      agents.behave(tool, trait);
      const error = {
        message: `${name} ${end}`,
        httpStatus,
        details,
        timedOut: false,
        aborted: false,
      };
      // The rejection and the log must agree on these fields. Only `name` is checked on the
      // rejection alone, since `describeError` doesn't copy it.
      await expect(ask(provider)).rejects.toMatchObject({ name: 'AiProviderError', ...error });
      expect(readLog()).toMatchObject([{ status: 'failed', outputChars: null, error }]);
    },
  );

  it('fails if it prints no answer', async () => {
    agents.behave(tool, 'silent');
    // The tool reports no reason here, so the message stands alone and `details` stays undefined.
    const message = `${name} returned an empty response`;
    await expect(ask(provider)).rejects.toMatchObject({
      message,
      httpStatus: 502,
      details: undefined,
    });
  });

  // The service doesn't judge what a text says: a refusal or half an answer still completes the
  // run.
  it('returns refusals and garbage as the answer', async () => {
    agents.behave(tool, 'refuse');
    expect((await ask(provider)).text).toBe("I can't help with that request.");
    agents.behave(tool, 'garbage');
    expect((await ask(provider)).text).toContain('Half an ans');
  });

  it('is killed when the caller aborts the request', async () => {
    agents.behave(tool, 'hang', 'leave-child');
    const caller = new AbortController();
    const answer = ask(provider, { signal: caller.signal });
    // Attached before the abort, so that the rejection has a handler when it comes.
    const failure = expect(answer).rejects.toMatchObject({ httpStatus: 499, aborted: true });
    // Aborting before the child runs wouldn't show that it is killed as well. The cleanup then
    // checks both pids.
    await vi.waitFor(() => expect(agents.readCalls()[0]?.childPid).toBeDefined());
    caller.abort();
    await failure;
    expect(readLog()).toMatchObject([{ status: 'cancelled', error: { httpStatus: 499 } }]);
  });
});

it('reads the result of Claude Code with "verbose" in its settings', async () => {
  const envelope = async () =>
    JSON.parse((await ask('claude', { outputSchema: schema })).text) as object;
  // The answer without the setting is the yardstick: `verbose` may change what the tool prints,
  // but not what the service reads from it.
  const expected = await envelope();
  agents.behave('claude', 'verbose');
  expect(await envelope()).toEqual(expected);
  agents.behave('claude', 'verbose', 'fail');
  await expect(envelope()).rejects.toMatchObject({ details: 'The model is overloaded.' });
});

describe('arguments', () => {
  // One effort takes three forms below: `model_reasoning_effort="high"` for Codex, `--effort high`
  // for Claude Code, and `(High)` in the model name for Gemini.
  const search = { model: 'a-model', reasoningEffort: 'high', outputSchema: schema, search: true };

  // Whole lists are compared, so order counts: `--search` stands before `exec`, the other Codex
  // options after it. In the Gemini row, the NaN timeout falls back to 45,000 ms and shows up as
  // `45s`.
  it.each([
    ['codex', {}, ['exec', '--skip-git-repo-check', '--ephemeral', '-o', '…/response.txt', '-']],
    [
      'codex',
      search,
      [
        '--search',
        'exec',
        '--skip-git-repo-check',
        '--ephemeral',
        '-m',
        'a-model',
        '-c',
        'model_reasoning_effort="high"',
        '-o',
        '…/response.txt',
        '--output-schema',
        '…/schema.json',
        '-',
      ],
    ],
    [
      'claude',
      {},
      [
        '-p',
        '--input-format',
        'text',
        '--output-format',
        'text',
        '--permission-mode',
        'bypassPermissions',
        '--no-session-persistence',
      ],
    ],
    [
      'claude',
      { ...search, tools: '' },
      [
        '-p',
        '--input-format',
        'text',
        '--output-format',
        'json',
        '--model',
        'a-model',
        '--effort',
        'high',
        '--permission-mode',
        'bypassPermissions',
        '--tools',
        '',
        '--no-session-persistence',
        '--json-schema',
        JSON.stringify(schema),
      ],
    ],
    [
      'gemini',
      { ...search, model: 'gemini-3.1-pro', timeoutMs: NaN },
      [
        '--log-file',
        '…/agy.log',
        '--model',
        'Gemini 3.1 Pro (High)',
        '--print-timeout',
        '45s',
        '--dangerously-skip-permissions',
        '--prompt',
        prompt,
      ],
    ],
  ] as const)('for %s with %j', async (provider, request, expected) => {
    await ask(provider, request);
    expect(readArguments()).toEqual(expected);
  });
});

describe('a timeout', () => {
  it('kills the tool and its child processes, even if they ignore SIGTERM', async () => {
    // With SIGTERM ignored, the tools end only if a stronger signal follows, and it has to reach
    // their children too.
    for (const [, tool] of tools) agents.behave(tool, 'hang', 'ignore-sigterm', 'leave-child');
    const timeout = createManualTimeout();
    const runs = tools.map(([provider]) => ask(provider, { timeoutMs: MANUAL_TIMEOUT_MS }));
    // Time runs out only when each tool has a child. Sooner, there might be no child yet to kill.
    await timeout.expireWhen(() =>
      expect(agents.readCalls().filter(({ childPid }) => childPid)).toHaveLength(tools.length),
    );
    const failures = tools.map(([provider]) => ({
      status: 'rejected',
      reason: {
        message: `${provider} request timed out after ${MANUAL_TIMEOUT_MS}ms`,
        httpStatus: 504,
        timedOut: true,
      },
    }));
    // `Promise.all` would reject with the first failure, while this shows that each of the three
    // runs timed out.
    expect(await Promise.allSettled(runs)).toMatchObject(failures);
  });

  it('returns what Codex had already written only if allowTimedOutOutput is set', async () => {
    agents.behave('codex', 'linger');
    const timeout = createManualTimeout();
    const limit = { timeoutMs: MANUAL_TIMEOUT_MS };
    // The two requests differ only in the flag, so the flag alone accounts for the different
    // outcomes.
    const runs = [ask('codex', limit), ask('codex', { ...limit, allowTimedOutOutput: true })];
    await timeout.expireWhen(() => {
      // The argument after `-o` is the path of the answer file. Both files need text before time
      // runs out, or the second run would have nothing to return.
      const answers = agents
        .readCalls()
        .map(({ args }) => readFileSync(args[args.indexOf('-o') + 1]!, 'utf8'));
      expect(answers).toEqual([expect.stringContaining('TSLA'), expect.stringContaining('TSLA')]);
    });
    // Results keep the order of `runs`, whichever run ends first.
    expect(await Promise.allSettled(runs)).toMatchObject([
      { status: 'rejected', reason: { httpStatus: 504 } },
      { status: 'fulfilled', value: { text: expect.stringContaining('TSLA') as string } },
    ]);
  });
});

test('parseProcessError sets the details and status of a Claude Code failure', async () => {
  agents.behave('claude', 'fail');
  // Parses stdout as JSON, hence the `outputSchema` in the request. The capitals prove that the
  // details come from this function, and the 500 that its status replaces the usual 502.
  const parseProcessError = (stdout: string) => {
    const envelope = JSON.parse(stdout) as { result: string; api_error_status: number };
    return { details: envelope.result.toUpperCase(), httpStatus: envelope.api_error_status };
  };
  await expect(ask('claude', { outputSchema: schema, parseProcessError })).rejects.toMatchObject({
    httpStatus: 500,
    details: 'THE MODEL IS OVERLOADED.',
  });
});

test('Codex reports a retired model, and ignores errors quoted in the echoed prompt', async () => {
  // Quotes both kinds of error that get a code. If the echo were taken for the tool's own message,
  // 401 would read as a failed sign-in and 429 as a rate limit with status 429.
  const request = { model: 'gpt-5.5', prompt: 'ERROR: 401\n{"status":429}' };
  await expect(ask('codex', request)).rejects.toMatchObject({
    httpStatus: 502,
    details: "The 'gpt-5.5' model is not supported when using Codex with a ChatGPT account.",
  });
});

test('Gemini gets a long prompt as a file, and can return its answer in a transcript', async () => {
  agents.behave('agy', 'transcript-only');
  // Pads to 16,001 characters. `slice(1)` below leaves 16,000, which still go into the last
  // argument, so the two calls pin the limit from both sides.
  const long = `${prompt}\n`.padEnd(16_001, '.');
  expect((await ask('gemini', { prompt: long })).text).toContain('TSLA trades at 250.5');
  expect(agents.readCalls()[0]?.input).toBe(long);
  expect(readArguments()).toContain('--add-dir');

  await ask('gemini', { prompt: long.slice(1) });
  expect(readArguments()?.at(-1)).toBe(long.slice(1));
});

test('rejects with the command and the system error if a tool cannot be started', async () => {
  const command = path.join(folder, 'codex');
  // The file exists but isn't executable, so the start fails with EACCES. A missing file gives
  // ENOENT, which the second half covers.
  writeFileSync(command, 'no program');
  vi.stubEnv('QELT_CODEX_CLI', command);
  await expect(ask('codex')).rejects.toMatchObject({
    message: `Failed to start Codex CLI: spawn ${command} EACCES`,
    details: `spawn ${command} EACCES. Tried command: ${command}`,
    httpStatus: 500,
  });
  // `PATH` is replaced as well, or a Claude Code installed on the computer running the test could
  // be found.
  for (const name of ['QELT_CLAUDE_CLI', 'QELT_CLAUDE_CODE_CLI', 'PATH'])
    vi.stubEnv(name, path.join(folder, 'missing'));
  // This `explainFailure` comes from the shared errors and gives the text for the user. It isn't
  // the providers' function of the same name.
  const missing = await ask('claude').catch(explainFailure);
  expect(missing).toBe(
    "Claude Code isn't installed on this computer. Install it, or choose another AI.",
  );
});

test('rotates a long run log only once when several runs end together', async () => {
  await ask('codex');
  // Extends the log with zero bytes to exactly the limit. Rotation needs a larger size, so the
  // next line appended triggers it.
  truncateSync(runLogFile, 10_000_000);
  const runs = await Promise.all([ask('codex'), ask('claude'), ask('gemini')]);
  // If all three lines went into the file before it was renamed, no current log exists. This run
  // creates one, so that both files can be read.
  await ask('codex');
  const kept = [`${runLogFile}.old`, runLogFile].map((file) => readFileSync(file, 'utf8'));
  // A second rotation would replace the long `.old` file with a short one.
  expect(kept[0]!.length).toBeGreaterThan(10_000_000);
  // Splitting at an id gives two parts only if it occurs exactly once, so no record is lost or
  // written twice.
  for (const { run } of runs) expect(kept.join('').split(run.id)).toHaveLength(2);
  expect(kept[1]!.length).toBeLessThan(10_000);
});

// The first two rows name known providers that the capability doesn't allow. The last two fail on
// the provider name itself, before the capability's list is consulted.
test.each([
  ['claude', 'trade_assistant.response', 'claude is not enabled for trade_assistant.response'],
  ['gemini', 'direction.first_touch', 'gemini is not enabled for direction.first_touch'],
  ['', 'daily.briefing', 'Unsupported AI provider: missing'],
  ['openai', undefined, 'Unsupported AI provider: openai'],
])(
  'rejects provider %j for capability %s without starting a tool',
  async (provider, capability, message) => {
    await expect(ask(provider, { capability })).rejects.toMatchObject({ message, httpStatus: 400 });
    // A refused request isn't kept as a failed run either.
    expect([agents.readCalls(), service.listRuns()]).toEqual([[], []]);
  },
);
