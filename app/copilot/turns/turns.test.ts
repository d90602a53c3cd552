import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { installAgentToolStandIns, type AgentToolStandIns } from '../../../stand-ins/agent-tools';
import { isProcessAlive } from '../../../tests/helpers/is-process-alive';
import { createManualTimeout, MANUAL_TIMEOUT_MS } from '../../../tests/helpers/manual-timeout';
import { APP_FILES_ROOT } from '../../python-runtime';
import type { AiProviderId } from '../../shared/ai-providers';
import type { AnswerProgressEvent } from '../../shared/copilot-messages';
import { isWatchlistCopilotMissingCliError } from './copilot-error';
import { runWatchlistCopilotModel } from './run-turn';
import { createToolCallMarkers, DRAFT_BEGIN, DRAFT_END } from './stream-markers';
import { createWatchlistCopilotToolCallBlockFilter } from './tool-call-filter';
import type { CopilotTurnOptions } from './types';

const context = '{"selectedSymbol":"TSLA","watchlist":[{"symbol":"TSLA","lastPrice":250.5}]}';
/**
 * A fixed key, so that the prompt and the filter use the same markers.
 */
const markers = createToolCallMarkers('c0ffee');
const chat = `${context}\nUser question:\nShow me a chart of TSLA\n\nAppend ${markers.begin}…${markers.end}`;
const analysis = `${context}\nAnswer with "tradeIdea" after ${DRAFT_BEGIN}headline${DRAFT_END}.`;
const responseSchema = { type: 'object', properties: { tradeIdea: { type: 'object' } } };

const agentsByName = [
  ['codex', 'codex', 'Codex'],
  ['claude', 'claude', 'Claude Code'],
  ['gemini', 'agy', 'Gemini'],
] as const;

let agents: AgentToolStandIns;
let folder: string;
let temporaryFolder: string;
let events: AnswerProgressEvent[];

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue();
  agents = installAgentToolStandIns();
  // Created before `TMPDIR` is replaced, so it lies in the system's temporary folder, while the
  // turns create theirs in `tmp` below it.
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-copilot-'));
  temporaryFolder = path.join(folder, 'tmp');
  mkdirSync(temporaryFolder);
  events = [];
  const env = { ...agents.env, HOME: folder, TMPDIR: temporaryFolder };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
});

/** No turn may leave processes or temporary files behind. */
afterEach(async () => {
  // A call without a child repeats its own pid, which keeps undefined out of the list.
  const pids = agents.readCalls().flatMap(({ pid, childPid }) => [pid, childPid ?? pid]);
  // Waits, because a killed process may take a moment to disappear.
  await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]));
  // Must be checked before the whole folder is deleted below.
  expect(readdirSync(temporaryFolder)).toEqual([]);
  agents.stop();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/**
 * The defaults describe a chat. `options` comes last, so a test can replace any of them.
 */
const ask = (provider: AiProviderId, options: Partial<CopilotTurnOptions> = {}) =>
  runWatchlistCopilotModel(provider, {
    prompt: chat,
    selection: { model: '', reasoningEffort: '' },
    onProgress: (event) => events.push(event),
    ...options,
  });

/**
 * Reads the current `events`, without the status messages.
 */
const listDeltas = () =>
  events.filter(({ type }) => type === 'assistant_delta').map(({ content }) => content);

describe.each(agentsByName)('%s', (provider, tool, label) => {
  it('streams a chat answer, from which the filter removes the tool calls', async () => {
    const result = await ask(provider);
    expect(result).toMatchObject({ toolCalls: [], parsedResponse: null, streamed: true });
    // `[^]*` also spans line breaks. The result still contains the tool call, which only the
    // filter removes.
    expect(result.assistantMessage).toMatch(/TSLA trades at 250.5[^]*"render_chart"/);
    expect(listDeltas().join('').trim()).toBe(result.assistantMessage);

    // The flush comes after every push, and releases text that was held back as a possible marker.
    const filter = createWatchlistCopilotToolCallBlockFilter(markers);
    const shown = [...listDeltas().flatMap((text) => filter.push(text)), ...filter.flush()].join(
      '',
    );
    expect(shown).toContain('TSLA trades at 250.5');
    // A brace would come from the JSON of the call.
    expect(shown).not.toContain('{');
  });

  it('returns a structured answer, and streams only its draft', async () => {
    const result = await ask(provider, { prompt: analysis, responseSchema });
    expect(result).toMatchObject({
      streamed: true,
      portfolioIntent: 'question',
      parsedResponse: { symbol: 'TSLA', assistantMessage: result.assistantMessage },
    });
    // Compared without trimming: neither the markers nor the rest of the JSON may be streamed.
    expect(listDeltas().join('')).toBe(result.assistantMessage);
  });

  it.each([
    ['refuse', "I can't help with that request."],
    ['garbage', 'Half an ans'],
  ] as const)('returns a refusal or garbage as the chat answer (%s)', async (trait, answer) => {
    agents.behave(tool, trait);
    expect((await ask(provider)).assistantMessage).toContain(answer);
  });

  it.each(['refuse', 'garbage', 'silent'] as const)(
    'fails without a structured answer (%s)',
    async (trait) => {
      agents.behave(tool, trait);
      // The second wording comes from the Codex app-server, which is used here even with a schema.
      await expect(ask(provider, { prompt: analysis, responseSchema })).rejects.toThrow(
        /no valid copilot JSON was found|without assistant text/,
      );
    },
  );

  it('fails if it prints no answer', async () => {
    agents.behave(tool, 'silent');
    await expect(ask(provider)).rejects.toThrow(
      /^(Codex app-server completed without assistant text|.* no copilot response text was found)/,
    );
  });

  it('is killed when the user aborts the request', async () => {
    agents.behave(tool, 'hang', 'leave-child');
    const user = new AbortController();
    const answer = ask(provider, { signal: user.signal });
    // Attached before the abort, so that the rejection never goes unhandled.
    const failure = expect(answer).rejects.toMatchObject({ name: 'AbortError', code: 'ABORT_ERR' });
    // Aborting earlier could miss the child process, whose end the teardown checks.
    await vi.waitFor(() => expect(agents.readCalls()[0]?.childPid).toBeDefined());
    user.abort();
    await failure;
    // A signal that is already aborted must reject without another start, so the number of calls
    // stays at one.
    await expect(ask(provider, { signal: user.signal })).rejects.toThrow('Request aborted.');
    expect(agents.readCalls()).toHaveLength(1);
  });

  it('reports a missing CLI if it cannot be started', async () => {
    const program = path.join(folder, 'program');
    // The file exists and is executable, but its interpreter doesn't exist, so starting it fails
    // with ENOENT.
    writeFileSync(program, '#!/none/such\n', { mode: 0o700 });
    // Relies on the order of `agents.env`: its first four variables are pointed at this program.
    for (const name of Object.keys(agents.env).slice(0, 4)) vi.stubEnv(name, program);
    // Turns the rejection into a value that can be checked twice. An unexpected answer would fail
    // the first check.
    const error: unknown = await ask(provider).catch((reason: unknown) => reason);
    expect(error).toMatchObject({
      message: expect.stringMatching(`^Failed to start ${label}.* ENOENT`) as string,
    });
    expect(isWatchlistCopilotMissingCliError(error)).toBe(true);
  });
});

// The final event isn't understood, so the text that was already streamed becomes the answer.
test('returns the streamed answer of a tool that ends with an unknown event', async () => {
  const program = path.join(folder, 'claude');
  const delta = { type: 'content_block_delta', delta: { type: 'text_delta', text: 'Buy' } };
  const lines = [
    { type: 'stream_event', event: delta },
    { type: 'final', output: ['Buy'] },
  ];
  // The JSON is put in single quotes for the shell, so the events mustn't contain any.
  const script = lines.map((line) => `echo '${JSON.stringify(line)}'`).join('\n');
  // `cat` consumes the prompt first. Otherwise the script could exit while it is still being
  // written.
  writeFileSync(program, `#!/bin/sh\ncat > /dev/null\n${script}\n`, { mode: 0o700 });
  vi.stubEnv('QELT_CLAUDE_CODE_CLI', program);
  expect((await ask('claude')).assistantMessage).toBe('Buy');
});

test('a timeout kills the agents and their child processes', async () => {
  vi.stubEnv('WATCHLIST_COPILOT_TIMEOUT_MS', String(MANUAL_TIMEOUT_MS));
  const timeout = createManualTimeout();
  for (const [, tool] of agentsByName) agents.behave(tool, 'hang', 'ignore-sigterm', 'leave-child');
  const turns = agentsByName.map(([provider]) => ask(provider));
  // Time runs out only when all three calls have recorded a child, so there are child processes to
  // kill.
  await timeout.expireWhen(() =>
    expect(agents.readCalls().filter(({ childPid }) => childPid)).toHaveLength(turns.length),
  );
  const reason = { message: `Watchlist copilot timed out after ${MANUAL_TIMEOUT_MS}ms` };
  const failure = { status: 'rejected', reason };
  // Waits for all turns, where `Promise.all` would stop at the first rejection.
  expect(await Promise.allSettled(turns)).toMatchObject([failure, failure, failure]);
});

const limit = 'You have hit your usage limit. It resets in one hour.';
const signedOut = { code: 'authentication_failed', httpStatus: 401 };
const limited = { code: 'rate_limited', httpStatus: 429 };

// Each row has the provider, the behavior, the expected fields and the message. A string needs to
// be only a part of the message, while the anchored patterns must match all of it. An empty record
// checks no more than the error's name.
test.each([
  ['claude', 'login', signedOut, /"claude auth login/],
  ['gemini', 'login', signedOut, /Run "agy"/],
  ['codex', 'login', signedOut, /Run "codex login"/],
  [
    'claude',
    'rate-limit',
    { ...limited, retryAt: expect.stringMatching(/Z$/) as string },
    `Claude Code: ${limit}`,
  ],
  ['gemini', 'rate-limit', limited, `Gemini: ${limit}`],
  ['codex', 'rate-limit', limited, `Codex: ${limit}`],
  ['claude', 'fail', {}, /^Claude Code exited with code 1. The model is overloaded.$/],
  ['codex', 'fail', {}, /^The model is overloaded.$/],
] as const)(
  '%s reports the reason of a failure (%s)',
  async (provider, trait, expected, message) => {
    agents.behave(provider === 'gemini' ? 'agy' : provider, trait);
    const answer = ask(provider);
    await expect(answer).rejects.toMatchObject({ name: 'CopilotError', ...expected });
    // Checks the same promise again, so the agent runs only once.
    await expect(answer).rejects.toThrow(message);
    // The reason must arrive as an error, not as part of an answer.
    expect(listDeltas()).toEqual([]);
  },
);

// The two Codex rows take different paths: without a schema the app-server, and with one `exec`,
// because the test switches structured streaming off. Both must show the same text.
test.each([
  ['codex', null, 'Codex: Reconnecting... 3/5'],
  ['codex', { ...responseSchema, additionalProperties: false }, 'Codex: Reconnecting... 3/5'],
  ['claude', null, 'Claude Code has lost the connection to the model. Retrying... 1/5'],
] as const)(
  '%s reports its retries while offline (schema %j)',
  async (provider, schema, content) => {
    vi.stubEnv('WATCHLIST_COPILOT_CODEX_STRUCTURED_STREAM', '0');
    agents.behave(provider, 'offline');
    const user = new AbortController();
    const answer = ask(provider, { responseSchema: schema, signal: user.signal });
    // Looks at the latest event, since earlier retries have other numbers. The turn is still
    // running then, so the test ends it by aborting.
    await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ type: 'status', content }));
    user.abort();
    await expect(answer).rejects.toThrow('Request aborted.');
  },
);

test.each(['codex', 'claude'] as const)(
  '%s starts a new paragraph after using its own tool',
  async (tool) => {
    agents.behave(tool, 'own-tool');
    const { assistantMessage } = await ask(tool);
    // The introduction is streamed but isn't part of the returned message.
    expect(listDeltas().join('').trim()).toBe(`I will look it up.\n\n${assistantMessage}`);
  },
);

test.each(['codex', 'claude'] as const)(
  '%s replaces only the interrupted message after a reconnect',
  async (tool) => {
    agents.behave(tool, 'own-tool', 'reconnect');
    const { assistantMessage } = await ask(tool);
    expect(listDeltas().join('')).toContain('These words were lost');
    const restart = events.findIndex((event) => 'replaces' in event);
    // Drops what came before the replacing event. The remaining deltas must make up the full text,
    // so that event has to bring back the finished introduction too.
    events = events.slice(restart);
    expect(listDeltas().join('').trim()).toBe(`I will look it up.\n\n${assistantMessage}`);
  },
);

test.each([
  ['codex', /^Codex authentication failed. Run "codex login".* Reconnecting... 2\/5$/],
  ['claude', /^Claude Code authentication failed. Run "claude auth logout".* Retrying... 1\/5$/],
] as const)(
  '%s reports with its first retry that the user is signed out',
  async (tool, content) => {
    agents.behave(tool, 'login');
    await expect(ask(tool)).rejects.toThrow('authentication failed');
    // `find` returns the first status, so a reason that came only with a later retry would fail.
    expect(events.find(({ type }) => type === 'status')?.content).toMatch(content);
  },
);

// The cause comes from the streamer's last failure, and is added after the timeout's own sentence.
test('a timeout during retries reports their cause', async () => {
  vi.stubEnv('WATCHLIST_COPILOT_TIMEOUT_MS', String(MANUAL_TIMEOUT_MS));
  const timeout = createManualTimeout();
  agents.behave('claude', 'offline');
  const failure = expect(ask('claude')).rejects.toThrow(
    `timed out after ${MANUAL_TIMEOUT_MS}ms. Claude Code has lost the connection to the model.`,
  );
  // The first event shows that a retry was reported. An earlier timeout would have no cause to
  // name.
  await timeout.expireWhen(() => expect(events).not.toEqual([]));
  await failure;
});

describe('arguments', () => {
  // Replaces the path up to a folder with a six-character random suffix:
  // '/tmp/watchlist-copilot-Ab12Cd/response.json' becomes '…/response.json'.
  const readArguments = () =>
    agents
      .readCalls()[0]
      ?.args.map((argument) => argument.replaceAll(/\S*\/[\w-]+-\w{6}\//g, '…/'));
  const selection = { model: 'a-model', reasoningEffort: 'Max' };
  const tools = 'Read,Bash,RunCommand,WebSearch,WebFetch';
  const claude = [
    '--print',
    '--verbose',
    '--output-format',
    'stream-json',
    '--no-session-persistence',
  ];

  // Each row has the provider, the options, the environment and the expected arguments. A blank
  // list of Claude tools isn't replaced by the default, because ' ' is truthy, but it is empty
  // once trimmed, so the tool flags disappear. The unreadable timeout 'soon' falls back to 600,000
  // ms, which Gemini gets as '600s', and its selected model is ignored. The effort 'Max' is passed
  // on in lower case.
  it.each([
    [
      'claude',
      {},
      {},
      [
        ...claude,
        '--include-partial-messages',
        '--tools',
        tools,
        '--allowedTools',
        tools,
        '--permission-mode',
        'bypassPermissions',
        '-p',
      ],
    ],
    [
      'claude',
      { selection, responseSchema, prompt: analysis },
      { WATCHLIST_COPILOT_CLAUDE_TOOLS: ' ' },
      [...claude, '--model', 'a-model', '--effort', 'max', '-p'],
    ],
    [
      'gemini',
      { selection, workspaceDirs: ['/pictures'] },
      { WATCHLIST_COPILOT_TIMEOUT_MS: 'soon' },
      [
        '--log-file',
        '…/agy.log',
        '--add-dir',
        '/pictures',
        '--print-timeout',
        '600s',
        '--dangerously-skip-permissions',
        '--prompt',
        chat,
      ],
    ],
    [
      'codex',
      { selection, responseSchema, prompt: analysis },
      { WATCHLIST_COPILOT_CODEX_STRUCTURED_STREAM: '0' },
      [
        '--search',
        'exec',
        '--json',
        '--ephemeral',
        '-m',
        'a-model',
        '-c',
        'model_reasoning_effort="max"',
        '--dangerously-bypass-approvals-and-sandbox',
        '-o',
        '…/response.json',
        '--output-schema',
        '…/schema.json',
        '--skip-git-repo-check',
        '-',
      ],
    ],
    ['codex', {}, {}, ['app-server', '--listen', 'stdio://']],
  ] as const)('for %s with %j and %j', async (provider, options, env, expected) => {
    // Set before the turn, which reads its settings when it starts.
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
    // Codex requires stricter schemas than the others.
    const schema = { ...responseSchema, additionalProperties: false };
    // Only rows that ask for a schema get the stricter one. The others must stay chats.
    await ask(
      provider,
      'responseSchema' in options ? { ...options, responseSchema: schema } : options,
    );
    expect(readArguments()).toEqual(expected);
  });
});

describe('codex app-server', () => {
  it('follows the protocol, and reports the reasoning as progress', async () => {
    vi.stubEnv('WATCHLIST_COPILOT_CODEX_SANDBOX', 'workspace-write');
    // The spaces around the model must be gone in both requests below.
    await ask('codex', { selection: { model: ' a-model ', reasoningEffort: 'ultra' } });
    const sent = agents.readCalls()[0]?.input.trimEnd().split('\n');
    const common = { cwd: APP_FILES_ROOT, approvalPolicy: 'never', model: 'a-model' };
    // Extra fields are allowed, but the number and order of the messages must match. The sandbox
    // is spelled differently in the two requests: 'workspace-write' for the thread and
    // 'workspaceWrite' for the turn.
    expect(sent?.map((line) => JSON.parse(line) as object)).toMatchObject([
      { id: '1', method: 'initialize', params: { capabilities: { experimentalApi: true } } },
      { method: 'initialized' },
      {
        id: '2',
        method: 'thread/start',
        params: { ...common, sandbox: 'workspace-write', ephemeral: true },
      },
      {
        id: '3',
        method: 'turn/start',
        params: {
          ...common,
          threadId: 'thread-1',
          input: [{ type: 'text', text: chat }],
          sandboxPolicy: { type: 'workspaceWrite', writableRoots: [APP_FILES_ROOT] },
          effort: 'ultra',
        },
      },
    ]);
    expect(events[0]).toEqual({
      type: 'status',
      content: 'Reading the figures of the demo.',
      source: 'provider_progress',
    });
  });

  const delta = '{"method":"item/agentMessage/delta","params":{"delta":"Buy"}}';
  // The scripts that sleep keep the process open, so their failure must come from the message and
  // not from an exit. Exiting with code 0 is also a failure, with another wording once text has
  // arrived. A request's id may come back as text or as a number, and a reason that is wrapped in
  // JSON is unpacked to 'overloaded'.
  it.each([
    ['echo no login >&2; exit 3', 'no login'],
    ['exit 3', 'Codex app-server exited with code 3'],
    ['exit 0', 'Codex app-server closed before returning assistant text.'],
    [`echo '${delta}'; exit 0`, 'Codex app-server exited with code 0'],
    [`echo '{"id":"1","error":{"message":"unknown model"}}'; sleep 20`, 'unknown model'],
    [`echo '{"id":1,"error":{}}'; sleep 20`, 'Codex app-server request 1 failed.'],
    [
      `echo '${delta}'; echo '{"method":"turn/completed","params":{"turn":{"error":{"message":"{\\"error\\":{\\"message\\":\\"overloaded\\"}}"}}}}'; sleep 20`,
      'overloaded',
    ],
  ])('fails immediately after: %s', async (script, message) => {
    const program = path.join(folder, 'codex');
    // `read line` waits for the first request, so the script doesn't answer before it was asked.
    writeFileSync(program, `#!/bin/sh\nread line\n${script}\n`, { mode: 0o700 });
    vi.stubEnv('QELT_CODEX_CLI', program);
    await expect(ask('codex')).rejects.toThrow(message);
  });
});
