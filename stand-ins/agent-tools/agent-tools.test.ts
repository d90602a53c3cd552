import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { startLineProcess } from '../../app/platform/line-process';
import { runToCompletion } from '../../app/platform/run-to-completion';
import { isProcessAlive } from '../../tests/helpers/is-process-alive';
import { installAgentToolStandIns, type AgentToolStandIns, type AgentTool } from './index';

/**
 * The answers repeat this symbol and price, so tests that look for "TSLA trades at 250.5" must
 * change along with it.
 */
const question = 'Symbol: TSLA\nReference price: 250.5\n\nWhat do you see?';
/**
 * Also serves as a marker: `askUntilTimeout` recognises the runner's timer by exactly this delay.
 */
const TIMEOUT_MS = 45_000;

let agents: AgentToolStandIns;
let folder: string;

// A new installation for each test keeps recorded calls and requested failures apart. The test
// that expects a single recorded call depends on it.
beforeEach(() => {
  agents = installAgentToolStandIns();
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-agent-test-'));
});

afterEach(() => {
  agents.stop();
  // Tests leave schemas, logs, images and transcripts here, so the removal has to be recursive.
  rmSync(folder, { recursive: true });
});

/**
 * Reads `agents` when called, so it works only once the `beforeEach` hook has run.
 */
function getCommand(tool: AgentTool): string {
  const { QELT_CODEX_CLI: codex, QELT_CLAUDE_CLI: claude, QELT_ANTIGRAVITY_CLI: agy } = agents.env;
  return { codex, claude, agy }[tool];
}

function run(tool: AgentTool, args: string[], input?: string) {
  // HOME comes last to override the real one. Files that a tool keeps in its home folder, such as
  // the transcript of agy, then land in the temporary folder.
  const env = { ...process.env, ...agents.env, HOME: folder };
  return runToCompletion(getCommand(tool), args, { env, input, timeoutMs: TIMEOUT_MS });
}

/** The simplest command line for one question to each tool. */
function ask(tool: AgentTool, prompt: string) {
  // Only agy takes its prompt as an argument. The other two read it from standard input, which
  // codex is told by the final "-".
  if (tool === 'agy') return run(tool, ['--prompt', prompt]);
  const args = tool === 'codex' ? ['exec', '--skip-git-repo-check', '-'] : ['-p'];
  return run(tool, args, prompt);
}

/** Triggers the timeout once the tool has read its prompt, however slowly it starts. */
async function askUntilTimeout(tool: AgentTool) {
  // The number of earlier calls is the index of the coming one: after two recorded calls, the new
  // one appears at index 2.
  const index = agents.readCalls().length;
  // The spy still sets real timers and only notes their arguments. It must be in place before
  // `ask`, which has to set its timer before it returns, because the search below doesn't wait.
  const timers = vi.spyOn(globalThis, 'setTimeout');
  const result = ask(tool, question);
  const [expire] = timers.mock.calls.find(([, delayMs]) => delayMs === TIMEOUT_MS)!;
  timers.mockRestore();
  await expect.poll(() => agents.readCalls()[index]?.input).toBe(question);
  // Calling the noted callback does at once what the timer would do after 45 seconds.
  expire();
  return result;
}

const tools: AgentTool[] = ['codex', 'claude', 'agy'];
/**
 * Parses one JSON object per line. The text after the final newline is an empty string, on which
 * `JSON.parse` would throw, so empty lines are dropped first.
 */
const readLines = (text: string) =>
  text
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line) as Record<string, unknown>);

describe.each(tools)('%s', (tool) => {
  it('answers with figures from the prompt, labels itself as a demo, and records the call', async () => {
    const { exitCode, stdout } = await ask(tool, question);
    expect(exitCode).toBe(0);
    expect(stdout).toContain('TSLA trades at 250.5');
    expect(stdout).toContain("demo's answer");
    // Matching against an array also compares its length, so this proves that exactly one call was
    // recorded. The folder is that of the test process, as `run` sets no other.
    expect(agents.readCalls()).toMatchObject([{ tool, input: question, folder: process.cwd() }]);
  });

  it('rejects unknown arguments', async () => {
    const { exitCode, stderr } = await run(tool, ['--unheard-of'], '');
    expect(exitCode).not.toBe(0);
    expect(stderr).toContain("unexpected argument '--unheard-of'");
  });

  it('fails in the requested ways, then answers again', async () => {
    agents.behave(tool, 'login');
    const login = await ask(tool, question);
    // The message may be on either output, depending on the tool, so both are joined before
    // matching.
    expect([login.exitCode, login.stdout + login.stderr]).toEqual([
      1,
      expect.stringMatching(/401|Not logged in/),
    ]);

    agents.behave(tool, 'silent');
    // An empty answer still comes with exit code 0, so a caller can't detect this case from the
    // code alone.
    expect(await ask(tool, question)).toMatchObject({ exitCode: 0, stdout: '' });

    agents.behave(tool, 'hang', 'leave-child');
    // The default reaction to a timeout is to end on SIGTERM; the test below covers a tool that
    // ignores it.
    expect(await askUntilTimeout(tool)).toMatchObject({
      timedOut: true,
      endedBySignal: 'SIGTERM',
    });
    const childPid = agents.readCalls().at(-1)?.childPid ?? 0;
    await expect.poll(() => isProcessAlive(childPid)).toBe(false);

    // Without a failure, `behave` returns the tool to its normal answers.
    agents.behave(tool);
    expect((await ask(tool, question)).stdout).toContain('TSLA');
  });
});

// With SIGTERM ignored, the run can end only if the runner goes on to SIGKILL, which is the signal
// reported here.
it('can ignore SIGTERM', async () => {
  agents.behave('claude', 'hang', 'ignore-sigterm');
  expect(await askUntilTimeout('claude')).toMatchObject({ endedBySignal: 'SIGKILL' });
});

it.each([
  ['codex', ['--version'], /\b\d+\.\d+\.\d+\b/],
  ['codex', ['debug', 'models'], /^\{"models":\[\{"slug":"gpt-5.5"/],
  ['claude', ['--help'], /'sonnet'/],
  ['claude', ['update'], /up to date/],
] as const)('%s %j prints its information', async (tool, args, expected) => {
  // The table is `as const`, so its argument lists are readonly; the spread makes the mutable
  // array that `run` asks for.
  expect((await run(tool, [...args])).stdout).toMatch(expected);
});

describe('codex exec', () => {
  // Lists both properties as required, which codex insists on. The rejection test below breaks
  // just that rule by leaving out `upFirst`.
  const direction = {
    type: 'object',
    additionalProperties: false,
    required: ['verdict', 'upFirst'],
    properties: { verdict: { type: 'string' }, upFirst: { type: 'number' } },
  };

  async function execute(schema: object) {
    const [schemaFile, answerFile] = ['schema.json', 'answer.txt'].map((name) =>
      path.join(folder, name),
    ) as [string, string];
    writeFileSync(schemaFile, JSON.stringify(schema));
    const options = ['-m', 'gpt-6-sol', '-c', 'model_reasoning_effort="high"', '-o', answerFile];
    // `--search` belongs before the subcommand and the other options after it. The final "-" makes
    // codex read the question from standard input.
    const args = ['--search', 'exec', ...options, '--output-schema', schemaFile, '-'];
    const result = await run('codex', args, question);
    return { ...result, answerFile };
  }

  it('writes its answer to a file, following the schema', async () => {
    const { answerFile } = await execute(direction);
    const answer = JSON.parse(readFileSync(answerFile, 'utf8')) as object;
    expect(answer).toMatchObject({ verdict: 'no_edge', probabilities: { noEdge: 50 } });
  });

  it('accepts only schemas that require every property', async () => {
    // Both properties stay defined but only `verdict` is required, so the error has to name
    // `upFirst`.
    const result = await execute({ ...direction, required: ['verdict'] });
    expect(result).toMatchObject({ exitCode: 1 });
    expect(result.stderr).toContain("'required' must include 'upFirst'");
  });

  it('draws an image where it has write access', async () => {
    const file = path.join(folder, 'picture.png');
    const prompt = `Use imagegen tool:\nSave image to: ${file}\n`;
    await run('codex', ['exec', '-'], prompt);
    // The first run names no sandbox and so may not write: the missing file shows that the image
    // was not drawn. Only `workspace-write` in the second run allows it.
    expect(() => readFileSync(file)).toThrow('ENOENT');
    await run('codex', ['exec', '--sandbox', 'workspace-write', '-'], prompt);
    // Compares the eight-byte PNG signature. Latin-1 turns each byte into one character, whereas
    // UTF-8 would replace the invalid byte 0x89.
    expect(readFileSync(file).subarray(0, 8).toString('latin1')).toBe('\x89PNG\r\n\x1a\n');
  });
});

describe('codex app-server', () => {
  // Starts a server and collects its parsed lines in `messages`. Process errors go into the same
  // list, so they show up in the output of a failed expectation.
  function converse() {
    const messages: Record<string, unknown>[] = [];
    const server = startLineProcess(getCommand('codex'), ['app-server', '--listen', 'stdio://'], {
      env: { ...process.env, ...agents.env },
      onLine: (line) => messages.push(JSON.parse(line) as Record<string, unknown>),
      onError: (error) => messages.push({ error }),
      onExit: () => {},
    });
    // Retries until some message contains the expected members. It searches the whole list,
    // including older messages, so each request needs an id of its own.
    const receive = (expected: object) =>
      vi.waitFor(() => expect(messages).toContainEqual(expect.objectContaining(expected)));
    return { server, messages, receive };
  }

  it('requires the messages of a conversation in the right order', async () => {
    const { server, messages, receive } = converse();
    const thread = { sandbox: 'danger-full-access' };
    // Sent before `initialize` on purpose: the server must refuse it with -32600, the JSON-RPC
    // code for an invalid request.
    server.send({ id: '0', method: 'thread/start', params: thread });
    await receive({ id: '0', error: { code: -32600, message: 'Not initialized' } });

    server.send({ id: '1', method: 'initialize', params: { clientInfo: { name: 'test' } } });
    // A notification: it has no id and gets no reply. The next request can follow at once, since
    // the server reads its lines in order.
    server.send({ method: 'initialized' });
    server.send({ id: '2', method: 'thread/start', params: thread });
    await receive({ id: '2', result: { thread: { id: 'thread-1' } } });
    server.send({
      id: '3',
      method: 'turn/start',
      params: {
        threadId: 'thread-1',
        input: [{ type: 'text', text: question }],
        sandboxPolicy: { type: 'dangerFullAccess' },
        effort: null,
      },
    });
    // Wait for the end of the turn before collecting the pieces, or the joined text could lack its
    // last ones.
    await receive({ method: 'turn/completed' });
    const pieces = messages.filter(({ method }) => method === 'item/agentMessage/delta');
    const text = pieces.map(({ params }) => (params as { delta: string }).delta).join('');
    expect(text).toContain('TSLA trades at 250.5');
    // The completed item must repeat exactly the text that was streamed in pieces.
    await receive({
      method: 'item/completed',
      params: expect.objectContaining({
        item: { id: 'item-1', type: 'agentMessage', text },
      }) as object,
    });
    // Unlike `codex exec`, the server outlives its answer, so the test has to stop it.
    expect(server.isRunning).toBe(true);
    server.stop();
  });
});

describe('claude', () => {
  it('returns a structured answer in its JSON envelope', async () => {
    const schema = JSON.stringify({ type: 'object', properties: { upFirst: { type: 'number' } } });
    const args = ['-p', '--output-format', 'json', '--tools', '', '--json-schema', schema];
    // The whole envelope is on one line, so the first parsed line is all that is needed.
    const [envelope] = readLines((await run('claude', args, question)).stdout);
    expect(envelope).toMatchObject({
      type: 'result',
      is_error: false,
      structured_output: { probabilities: { noEdge: 50 } },
    });
  });

  it('streams its answer in parts, and reports when a rate limit resets', async () => {
    const args = [
      '--verbose',
      '--output-format',
      'stream-json',
      '--include-partial-messages',
      '-p',
    ];
    const events = readLines((await run('claude', args, question)).stdout);
    // Lines without an `event`, such as the final result, give an empty array here and so add no
    // piece.
    const pieces = events.flatMap(
      ({ event }) => (event as { delta: { text: string } })?.delta ?? [],
    );
    // A single piece would also match the final result below, so this makes sure that the answer
    // really came in parts.
    expect(pieces.length).toBeGreaterThan(3);
    expect(events.at(-1)).toMatchObject({
      type: 'result',
      result: pieces.map(({ text }) => text).join(''),
    });

    agents.behave('claude', 'rate-limit');
    const refused = readLines((await run('claude', args, question)).stdout);
    expect(refused).toContainEqual(
      expect.objectContaining({
        type: 'rate_limit_event',
        rate_limit_info: { status: 'rejected', resetsAt: expect.any(Number) as number },
      }),
    );
    // The refusal is reported twice: as an event with the reset time, and in the final result with
    // status 429.
    expect(refused.at(-1)).toMatchObject({ is_error: true, api_error_status: 429 });
  });
});

describe('agy', () => {
  it('reads a long prompt from a file in an allowed folder', async () => {
    const file = path.join(folder, 'prompt.md');
    writeFileSync(file, question);
    const prompt = `Read the complete prompt from this file: ${file} Follow it.`;
    // The file lies in the temporary folder, which `ask` doesn't allow. The second call passes
    // that folder with `--add-dir`.
    expect((await ask('agy', prompt)).stderr).toContain('outside the workspace');
    const { stdout } = await run('agy', ['--add-dir', folder, '--prompt', prompt]);
    expect(stdout).toContain('TSLA trades at 250.5');
  });

  it('can leave its answer only in the transcript', async () => {
    agents.behave('agy', 'transcript-only');
    const logFile = path.join(folder, 'agy.log');
    const { stdout } = await run('agy', ['--log-file', logFile, '--prompt', question]);
    expect(stdout).toBe('');
    // The log file is the only link to the transcript: its conversation id is the name of a folder
    // below HOME, which `run` has set to `folder`.
    const conversation = /conversation=([\da-f-]{20,})/.exec(readFileSync(logFile, 'utf8'))?.[1];
    const logs = `.gemini/antigravity-cli/brain/${conversation}/.system_generated/logs`;
    const transcript = path.join(folder, logs, 'transcript_full.jsonl');
    expect(readFileSync(transcript, 'utf8')).toContain('TSLA trades at 250.5');
  });
});

it.each([
  ['tradeIdea', { symbol: 'AAPL', bias: 'long', tradeIdea: { entry: 187.2, stop: 185.33 } }],
  ['biggerPicture', { mood: { tone: 'down' }, portfolio: { biggestMover: { symbol: 'SOXL' } } }],
])('an answer with %s is built from the quotes in the prompt', async (member, expected) => {
  // AAPL is up about 1.2 percent from 185 and SOXL down 3, so SOXL is the biggest mover by size.
  // The expected stop of AAPL is 1 percent below its entry: 187.2 × 0.99 = 185.328, rounded to
  // 185.33.
  const quotes = [
    { symbol: 'AAPL', lastPrice: 187.2, previousClose: 185 },
    { symbol: 'SOXL', lastPrice: 20.5, changePercent: -3, extendedHours: { price: 20.6 } },
  ];
  const context = JSON.stringify({ selectedSymbol: 'AAPL', watchlist: quotes });
  const { stdout } = await ask('agy', `Answer with "${member}" and the rest.\n${context}`);
  expect(JSON.parse(stdout)).toMatchObject(expected);
});

describe('the copilot of the demo', () => {
  const [begin, end] = [
    '<<<WATCHLIST_COPILOT_TOOL_CALLS_JSON_c0ffee>>>',
    '<<<END_WATCHLIST_COPILOT_TOOL_CALLS_JSON_c0ffee>>>',
  ];

  // Asks one question under the tool-call contract and returns the first call, or undefined if the
  // answer has no block between the markers.
  async function callTool(message: string) {
    const context = '{"selectedSymbol":"AAPL","watchlist":[{"symbol":"AAPL","lastPrice":187.2}]}';
    const prompt = `Context:\n${context}\nUser question:\n${message}\n\nTOOL-CALL CONTRACT: ${begin} ${end}`;
    const { stdout } = await ask('claude', prompt);
    const block = stdout.split(begin)[1]?.split(end)[0];
    if (!block) return undefined;
    const { toolCalls } = JSON.parse(block) as {
      toolCalls: { name: string; arguments: Record<string, unknown> }[];
    };
    return toolCalls[0];
  }

  // Messages that name no symbol, such as "Open a YTD chart", fall back to the selected AAPL. Rows
  // with an undefined name expect plain text, even where the message mentions an alert or a
  // strategy.
  it.each([
    ['What do you make of the chart?', undefined, {}],
    ['Show me a chart of NVDA', 'render_chart', { symbol: 'NVDA' }],
    ['Set my cash to 50,000', 'set_simulation_cash', { cashBalance: 50000 }],
    [
      'Add 10 MSFT at 400.5',
      'draft_simulation_portfolio_import',
      { positions: [{ symbol: 'MSFT', quantity: 10, averageCost: 400.5, warnings: [] }] },
    ],
    ['Show the NVDA 5 day chart', 'render_chart', { symbol: 'NVDA', timeframe: '5D' }],
    ['Open a YTD chart', 'render_chart', { symbol: 'AAPL', timeframe: 'YTD' }],
    [
      'AAPL 10 @ 1,180.5\nMSFT, 5, 420\ncash 25000',
      'draft_simulation_portfolio_import',
      {
        positions: [
          { symbol: 'AAPL', quantity: 10, averageCost: 1180.5 },
          { symbol: 'MSFT', quantity: 5, averageCost: 420 },
        ],
        cashBalance: 25000,
      },
    ],
    ['How do I create an alert for my strategy?', undefined, {}],
    ['Create a strategy for this', 'create_strategy_draft', { symbol: 'AAPL' }],
  ])('%s', async (message, name, expected) => {
    const call = await callTool(message);
    expect(call?.name).toBe(name);
    if (call) expect(call.arguments).toMatchObject(expected);
  });

  it('drafts an alert that fires once, on a closed bar beyond the level', async () => {
    // The message holds two numbers: "1m" is the bar size, and only 180.25 may become the level.
    const call = await callTool('Alert me on a clean 1m close below 180.25');
    expect(call?.arguments).toMatchObject({ symbol: 'AAPL', readyToConfirm: true });
    // The drafted code assigns to `module.exports`, so it gets an object of that shape and leaves
    // its `evaluate` there.
    const module = { exports: {} as { evaluate: (context: unknown, sdk: unknown) => object } };
    // eslint-disable-next-line @typescript-eslint/no-implied-eval -- what the page does with it
    const load = new Function('module', call?.arguments['code'] as string) as (to: unknown) => void;
    load(module);

    // Fakes just the three parts of the SDK that the drafted code uses. `fired` stands for the
    // state kept from an earlier evaluation.
    const evaluate = (closes: number[], fired: boolean) =>
      module.exports.evaluate(null, {
        bars: { forSize: () => closes.map((close) => ({ close })) },
        state: { get: () => fired },
        actions: { alert: (summary: string) => ({ type: 'alert', summary }) },
      });
    // The last bar counts as still open, so the one before it decides: 181 is not below 180.25,
    // although the open bar is at 180.
    expect(evaluate([181, 180], false)).toMatchObject({ matched: false, actions: [] });
    expect(evaluate([180, 181], false)).toMatchObject({
      matched: true,
      stateUpdates: { fired: true },
    });
    // The same bars match no more once `fired` is stored, which keeps the alert to a single
    // message.
    expect(evaluate([180, 181], true)).toMatchObject({ matched: false });
  });
});
