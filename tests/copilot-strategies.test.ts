/** Strategy Lab actions of copilot turns. */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { PythonStrategyListReply } from '../app/shared/python-strategies';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import {
  askCopilot,
  quoteToolBlock,
  script,
  scriptedClaudeEnv,
  toolBlock,
} from './helpers/copilot';
import { isProcessAlive } from './helpers/is-process-alive';
import { startServer, type TestServer } from './helpers/server';

/**
 * The smallest valid strategy: it returns None for each bar, so it never gives a signal that could
 * disturb a test.
 */
const code = 'def evaluate(bars, position, params):\n    return None\n';
let server: TestServer;

beforeAll(async () => {
  server = await startServer({ env: scriptedClaudeEnv });
});
afterAll(() => server.stop());

async function listIds(): Promise<string[]> {
  const { body } = await server.call('/api/python-strategies');
  return (body as PythonStrategyListReply).strategies.map(({ id }) => id);
}

/**
 * Sends the server's own address as Origin, as a page in the browser does. The tests use it to
 * prepare strategies, in contrast to the agent's calls, which carry no such header.
 */
async function postAsPage(address: string, body: object): Promise<void> {
  const call = { method: 'POST', body, headers: { Origin: server.url } };
  expect(await server.call(`/api/python-strategies${address}`, call)).toMatchObject({
    status: 200,
  });
}

test.each(['codex', 'claude', 'gemini'])(
  '%s drafts and backtests a strategy, and proposes to start and stop it',
  async (provider) => {
    // Every provider gets its own agents, feed and server. The strategy has the same id in each
    // round, so on a shared server the later ones would not report it as created.
    const agents = installAgentToolStandIns();
    const feed = await startMarketFeedStandIn({ seed: 1 });
    const own = await startServer({ env: { ...agents.env, ...feed.environment } });
    const ask = (message: string) => askCopilot(own.url, { provider, message });
    const strategy = { id: 'aapl-above-its-average' };
    const run = { method: 'POST', body: {}, headers: {} };
    // A proposal puts the action into the draft of a tool result. The null beside it tells that
    // the lab itself hasn't changed.
    const proposed = (action: string) => ({
      toolResults: [{ artifact: { draft: { action, strategy } } }],
      strategyLabResult: null,
    });
    try {
      expect((await ask('Create a strategy')).last).toMatchObject({
        strategyLabResult: { change: 'created', strategy },
      });
      // The first digit must not be 0, so the backtest has to contain at least one trade.
      expect((await ask('Backtest it')).text).toMatch(/\| Trades \| [1-9]/);
      expect((await ask('Deploy it')).last).toMatchObject(proposed('start'));
      // The proposal has started nothing, so the test does it with a direct call before it asks
      // the agent to stop the strategy.
      await own.call(`/api/python-strategies/${strategy.id}/deploy`, run);
      expect((await ask('Stop it')).last).toMatchObject(proposed('stop'));
    } finally {
      await own.stop();
      await feed.stop();
      agents.stop();
    }
  },
);

test('lets an agent save, change, start, stop and delete no strategy', async () => {
  // The id is derived from the name: Morning Break becomes morning-break, which the addresses
  // below use.
  await postAsPage('', { name: 'Morning Break', symbol: 'NVDA', code });
  await postAsPage('/morning-break/deploy', {});
  const read = async () => (await server.call('/api/python-strategies/morning-break')).body;
  const running = await read();
  // Besides the plain addresses, the list has trailing slashes and a query that ends in /run-once.
  // Evaluating once is allowed, so a check that looks at the whole address instead of its path
  // would let that deployment through.
  const calls: [address: string, body?: object, method?: string][] = [
    ['', { id: 'left-over', code }],
    ['', { id: 'morning-break', code }],
    ['/', { name: 'Morning Break', code }],
    ['/morning-break/deploy', {}],
    ['/morning-break/undeploy/', {}],
    ['/morning-break/deploy?x=/run-once', {}],
    ['/signals/any/ack', { status: 'approved' }],
    ['/morning-break', undefined, 'DELETE'],
  ];
  const lab = '/api/watchlist-copilot/python-strategies';
  for (const [address, body, method = 'POST'] of calls) {
    expect(await server.call(`${lab}${address}`, { method, body, headers: {} })).toMatchObject({
      status: 403,
      body: { error: expect.stringContaining('the user confirms it') as string },
    });
  }
  // The strategy must be the same as before all calls, including that it is still running.
  expect(await read()).toEqual(running);
  // Reading and evaluating once stay open to the agent, even with a query, so the refusals above
  // aren't a general lock.
  expect(await server.call(`${lab}?x`, { headers: {} })).toMatchObject({ status: 200 });
  const evaluation = { method: 'POST', body: {}, headers: {} };
  expect(await server.call(`${lab}/morning-break/run-once`, evaluation)).toMatchObject({
    status: 200,
  });
});

test('runs no tool after the client has disconnected', async () => {
  // The agent's text is only its process id, followed by a complete tool call. That gives the test
  // the process to watch, and the server a tool that it could run.
  const say = `$PID ${toolBlock({
    name: 'create_strategy_draft',
    arguments: { id: 'abandoned', code },
  })}`;
  // The agent pauses for a minute after its text, so the turn can't end by itself before the
  // client aborts.
  const client = new AbortController();
  let pid = 0;
  const turn = askCopilot(server.url, script({ say }, { pauseMs: 60_000 }), {
    signal: client.signal,
    onEvent(event) {
      // Status events come first and carry no text, so the test waits for the first piece of the
      // answer, reads the id from it and then disconnects.
      if (event.type !== 'assistant_delta') return;
      pid = Number(event.content);
      client.abort();
    },
  });
  await expect(turn).rejects.toThrow();
  // The order of these checks matters. Only after the server has noticed the abort and the process
  // has ended does the missing strategy prove anything.
  await vi.waitFor(() => expect(server.getOutput()).toContain('Stream stopped by client'));
  await vi.waitFor(() => expect(isProcessAlive(pid)).toBe(false));
  expect(await listIds()).not.toContain('abandoned');
});

test('tells the agent which strategies earlier cards showed, and whether they run', async () => {
  await postAsPage('', { name: 'Night Dip', symbol: 'SOXL', code });
  await postAsPage('/night-dip/deploy', {});
  // No strategy with the id gone was ever saved, which stands for one that was deleted after its
  // card had been shown.
  const card = { role: 'assistant', content: 'Saved.', strategyIds: ['night-dip', 'gone'] };
  // The scripted agent answers with the history from its prompt, so the expectation sees what an
  // agent is told.
  const turn = { ...script({ say: '$HISTORY' }), history: [card] };
  const { last } = await askCopilot(server.url, turn);
  expect(last).toMatchObject({
    assistantMessage: expect.stringContaining(
      '{"id":"night-dip","name":"Night Dip","symbol":"SOXL","isRunning":true},{"id":"gone","deleted":true}',
    ) as string,
  });
});

test('keeps the text before a command, and after it', async () => {
  await postAsPage('/vwap-reclaim-demo/deploy', {});
  const command = { post: '/vwap-reclaim-demo/run-once', body: {} };
  // The command runs between two texts of the same turn. They are joined with an empty line, and
  // the final message equals the streamed text.
  const steps = [{ say: 'NVDA holds above VWAP.' }, command, { say: 'Done.' }];
  const { text, last } = await askCopilot(server.url, script(...steps));
  expect(last).toMatchObject({ assistantMessage: text });
  expect(text).toBe('NVDA holds above VWAP.\n\nDone.');
});

test('shows a tool block that the agent quotes, and doesn’t run it', async () => {
  const call = { name: 'create_strategy_draft', arguments: { strategyName: 'Quoted', code } };
  // Three forms of the same call: a block whose markers carry a suffix, the block without the
  // suffix, and bare JSON. None of them may count as a call of this turn.
  const quotes = [
    quoteToolBlock('c0ffee', call),
    quoteToolBlock('c0ffee', call).replaceAll('_c0ffee', ''),
    JSON.stringify({ assistantMessage: 'Saved.', toolCalls: [call] }),
  ];
  for (const say of quotes) {
    const answer = await askCopilot(server.url, script({ say }));
    // The whole quote stays visible, although real tool blocks are cut from the text.
    expect(answer).toMatchObject({ text: say, last: { assistantMessage: say, toolCalls: [] } });
  }
  expect(await listIds()).not.toContain('quoted');
});

test('rejects an alert whose code accesses the page, and names the cause', async () => {
  // The forbidden word is put together from two pieces, so a plain search of the source wouldn't
  // find it. The error still names the joined word.
  const alertCode = `module.exports = { evaluate(context, sdk) {
    return [].at["con" + "structor"]("return fetch")()("/api/manual-orders");
  } };`;
  // The draft claims to be ready, but validation decides: the reply holds no alert draft, only the
  // error for the tool.
  const draft = { title: 'Free', triggerSummary: 'Always', code: alertCode, readyToConfirm: true };
  const say = toolBlock({ name: 'create_informational_alert_draft', arguments: draft });
  expect((await askCopilot(server.url, script({ say }))).last).toMatchObject({
    alertDraft: null,
    toolResults: [{ error: '"constructor" is not allowed inside alert code.' }],
  });
});

test('an answer with only a tool call, or with a broken block, is still readable', async () => {
  // The call names no symbol, and the chart is nevertheless expected for AAPL.
  const block = toolBlock({ name: 'render_chart', arguments: {} });
  const ask = (say: string, language = 'en') =>
    askCopilot(server.url, { ...script({ say }), language });
  const chart = { chartRequest: { symbol: 'AAPL' } };
  // A turn without any text would leave an empty bubble, so a fixed sentence in the chosen
  // language takes its place.
  expect(await ask(block)).toMatchObject({ text: 'See the result below.', last: chart });
  expect((await ask(block, 'he')).last).toMatchObject({ assistantMessage: 'התוצאה מופיעה למטה.' });
  // Cut after 60 characters, the block never ends. It is dropped without running, and the text
  // before it remains.
  expect(await ask(`Here.${block.slice(0, 60)}`)).toMatchObject({
    text: 'Here.',
    last: { type: 'done', assistantMessage: 'Here.', toolCalls: [] },
  });
});
