/** The copilot's routes on the assembled server, with the stand-ins of all three tools. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { StockAnalysisStreamEvent } from '../app/shared/stock-analysis';
import { installAgentToolStandIns, type AgentTool } from '../stand-ins/agent-tools';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../stand-ins/market-feed';
import { askCopilot, makeContext, noKeepAlive } from './helpers/copilot';
import { isProcessAlive } from './helpers/is-process-alive';
import { startServer, type TestServer } from './helpers/server';

const agents = installAgentToolStandIns();
/**
 * Serves as the server's temporary folder too, so its leftovers disappear with this folder at the
 * end.
 */
const temporary = mkdtempSync(path.join(tmpdir(), 'nimbrel-copilot-'));
/**
 * The provider is the name in requests, the tool the command behind it. They differ for gemini,
 * whose command is agy, so the tests need both.
 */
const providers: [provider: string, tool: AgentTool][] = [
  ['codex', 'codex'],
  ['claude', 'claude'],
  ['gemini', 'agy'],
];
let feed: MarketFeedStandIn;
let server: TestServer;

// The server comes last, because its environment is put together from the agents, the feed and the
// temporary folder.
beforeAll(async () => {
  feed = await startMarketFeedStandIn({ seed: 1 });
  server = await startServer({ env: { ...agents.env, ...feed.environment, TMPDIR: temporary } });
});
// A call without a behaviour brings each tool back to normal, so a simulated failure can't reach
// the next test.
afterEach(() => providers.forEach(([, tool]) => agents.behave(tool)));
// The folder is removed only after the server has stopped, as it may still use files in it.
afterAll(async () => {
  await server.stop();
  await feed.stop();
  agents.stop();
  rmSync(temporary, { recursive: true });
});

const ask = (body: object) => askCopilot(server.url, body);
const analyze = (body: object) =>
  askCopilot<StockAnalysisStreamEvent>(server.url, body, { route: 'analyze-stock' });
/** The catalog's warm-up also starts the tools, but without a prompt. */
const listTurns = () => agents.readCalls().filter(({ input }) => input.includes('DATA FETCHER'));

/**
 * Uses fetch directly, because the route takes raw bytes. The status is merged with the fields of
 * the reply, so a test can match both at once.
 */
async function upload(body: Buffer<ArrayBuffer>, type = 'image/png') {
  const reply = await fetch(`${server.url}/api/watchlist-copilot/portfolio-import-image`, {
    method: 'POST',
    headers: { 'Content-Type': type, ...noKeepAlive },
    body,
  });
  return { status: reply.status, ...((await reply.json()) as { imageId?: string }) };
}
/**
 * Just eight bytes, without any picture data. That is enough for the upload to return an id.
 */
const png = Buffer.from('89504e470d0a1a0a', 'hex');

describe.each(providers)('%s', (provider, tool) => {
  test('streams the answer to a question without a tool call', async () => {
    const message = 'Analyze the current AAPL momentum setup. Is this move confirmed?';
    const { events, pieces, text, last } = await ask({ provider, message });
    expect(events[0]).toMatchObject({ type: 'status' });
    // Several pieces prove that the answer is streamed and not sent as one block at the end.
    expect(pieces.length).toBeGreaterThan(2);
    expect(text).toContain('| Momentum | Down, confirmed |');
    expect(last).toMatchObject({
      type: 'done',
      provider,
      assistantMessage: text.trim(),
      toolCalls: [],
      portfolioIntent: 'question',
    });
    // The tool's process has to receive this variable in its environment.
    expect(listTurns().at(-1)?.variables).toContain('QELT_DATA_ROOT');
  });

  test.each([
    ['Alert me on a 1m close above 190', { alertDraft: { symbol: 'AAPL', readyToConfirm: true } }],
    ['MSFT, 5, 420', { portfolioImportDraft: { positions: [{ symbol: 'MSFT', quantity: 5 }] } }],
    ['remove NVDA', { portfolioRemoveDraft: { symbols: ['NVDA'] } }],
    ['cash 25000', { portfolioIntent: 'set_cash', portfolioCashDraft: { cashBalance: 25_000 } }],
    ['Show me a 6 month chart of NVDA', { chartRequest: { symbol: 'NVDA', timeframe: '6M' } }],
  ])('returns a card for "%s" and hides the tool call', async (message, card) => {
    const { text, last } = await ask({ provider, message });
    expect(last).toMatchObject({ ...card, toolResults: [{ status: 'ready' }] });
    // Neither the markers of a tool block nor its JSON may reach the reader.
    expect(text).not.toMatch(/<<<|toolCalls/);
    expect(last).toHaveProperty('assistantMessage', text.trim());
  });

  test('opens an uploaded screenshot sent without a message', async () => {
    // The content type has mixed case and a parameter, and must still be recognized as PNG.
    const { imageId } = await upload(png, 'Image/PNG; name=a');
    expect((await ask({ provider, imageId })).last).toMatchObject({
      portfolioImportDraft: { warnings: [expect.stringContaining('samples')] },
    });
  });

  test('analyzes a stock with the anchors that the server fetched', async () => {
    // The selected symbol is empty, so the one in the body decides. It is sent in lower case and
    // returned as NVDA.
    const context = { ...makeContext(), selectedSymbol: '' };
    const { text, last } = await analyze({ provider, context, symbol: 'nvda' });
    expect(last).toMatchObject({ type: 'done', analysis: { symbol: 'NVDA', headline: text } });
    // For any other event the value would be false, which is no number, so the matcher fails then
    // too.
    expect(last?.type === 'done' && last.analysis.momentum.score).toBeLessThan(0);
    const { input, args } = listTurns().at(-1)!;
    // A digit after each label shows that the server has put real values into the prompt and not
    // left a gap.
    expect(input).toMatch(/- Previous daily close: \d/);
    expect(input).toMatch(/intradayBars holds [1-9]/);
    expect(input).not.toContain('A stale story');
    if (provider === 'claude') expect(args.join(' ')).toContain('--effort low');
  });

  test('reports a missing sign-in and a rate limit', async () => {
    agents.behave(tool, 'login');
    // toEqual also rules out further fields, so the sign-in error carries no code, unlike the rate
    // limit below.
    expect((await ask({ provider, message: 'hi' })).last).toEqual({
      type: 'error',
      message: expect.stringContaining('authentication failed') as string,
    });
    agents.behave(tool, 'rate-limit');
    expect((await analyze({ provider })).last).toMatchObject({ code: 'rate_limited', provider });
  });

  test('leaves no process when the client disconnects', async () => {
    // The tool hangs and starts a child of its own, which ending only the direct process could
    // leave behind.
    agents.behave(tool, 'hang', 'leave-child');
    // Earlier tests have already added turns, so the test waits for exactly one more. Aborting
    // before the tool has started would prove nothing.
    const before = listTurns().length;
    const client = new AbortController();
    const turn = askCopilot(server.url, { provider, message: 'hi' }, { signal: client.signal });
    await vi.waitFor(() => expect(listTurns()).toHaveLength(before + 1));
    client.abort();
    await expect(turn).rejects.toThrow();
    const { pid, childPid } = listTurns().at(-1)!;
    // Both processes have to end, the tool and its child. This is polled, because ending them
    // takes a moment after the abort.
    await vi.waitFor(() => expect([pid, childPid!].filter(isProcessAlive)).toEqual([]));
  });
});

// The rows also fix the order of the checks: a missing message is reported before a missing
// context. The limit applies to the trimmed text: 20,001 letters are refused, while 20,000 with a
// space on both sides pass, and that request fails only because its context is an array.
test.each([
  [{ imageId: '../../etc/passwd' }, 'The uploaded screenshot expired. Please upload it again.'],
  [{ message: 5, context: null }, 'message is required.'],
  [{ message: 'a'.repeat(20_001) }, 'message must be <= 20000 characters.'],
  [{ message: ` ${'a'.repeat(20_000)} `, context: [] }, 'context object is required.'],
])('rejects invalid request %#', async (body, error) => {
  await expect(ask(body)).rejects.toThrow(`400 {"success":false,"error":"${error}"}`);
});

test('rejects an analysis without a symbol, and uploads that aren’t small images', async () => {
  await expect(analyze({ context: {} })).rejects.toThrow('selectedSymbol is required');
  const noImage = {
    status: 400,
    error: 'Send the screenshot as a raw image body (PNG, JPEG, or WebP).',
  };
  expect(await upload(png, 'image/gif')).toMatchObject(noImage);
  expect(await upload(Buffer.alloc(0))).toMatchObject(noImage);
  // These are 13 MB of zeros. The size is refused with 500, not with the 400 for a wrong type or
  // an empty body.
  expect(await upload(Buffer.alloc(13 * 2 ** 20))).toMatchObject({ status: 500 });
});

test('truncates a context of 20 MB, and uses Codex for an unknown provider', async () => {
  // The notes alone have about 21 million characters, yet the prompt has to stay below 200,000.
  const context = { ...makeContext(), notes: 'x'.repeat(20 * 2 ** 20) };
  const { last } = await ask({ provider: 'openai', message: 'What is the price?', context });
  expect(last).toMatchObject({ type: 'done', provider: 'codex' });
  expect(listTurns().at(-1)?.input.length).toBeLessThan(200_000);
});

test('reports a missing tool and a hanging one', async () => {
  agents.behave('claude', 'hang');
  // A separate server is needed, since the path of the tool and the time limit are set through the
  // environment. No file named codex was put into the temporary folder, so that tool counts as
  // missing.
  const other = await startServer({
    env: {
      ...agents.env,
      QELT_CODEX_CLI: path.join(temporary, 'codex'),
      WATCHLIST_COPILOT_TIMEOUT_MS: '1500',
    },
  });
  try {
    expect((await askCopilot(other.url, { message: 'hi' })).last).toEqual({
      type: 'error',
      code: 'agent_not_installed',
      agent: 'codex',
      provider: 'codex',
      message: 'Codex is not installed on this computer.',
    });
    // The other tool is found but hangs, so this turn ends through the limit of 1500 ms and gets a
    // message without a code.
    expect((await askCopilot(other.url, { provider: 'claude', message: 'hi' })).last).toEqual({
      type: 'error',
      message: 'Watchlist copilot timed out after 1500ms',
    });
  } finally {
    await other.stop();
  }
});

test('reads and saves the chosen model without a token, and uses it in a turn', async () => {
  // Empty headers leave out the sign-in, so each successful reply below also shows that these
  // routes work without it.
  const call = (address: string, method = 'GET', body?: object) =>
    server.call(`/api/ai-provider-config${address}`, { method, body, headers: {} });
  // On a busy machine, a tool may take longer to start than the catalog waits for it.
  await expect
    .poll(() => call('?refresh=true'))
    .toMatchObject({
      body: { providers: { claude: { cli: { version: '99.0.0' } } } },
    });
  // The effort is a number here, and the model must be saved all the same.
  const selection = { model: 'haiku', reasoningEffort: 7 };
  expect(await call('/claude', 'PUT', { selection })).toMatchObject({
    body: { selections: { claude: { model: 'haiku' } } },
  });
  // The request names no model, so haiku can only come from the saved selection.
  expect((await ask({ provider: 'claude', message: 'hi' })).last).toMatchObject({ model: 'haiku' });
  expect(await call('/other', 'PUT')).toMatchObject({
    status: 400,
    body: { error: 'Unsupported AI provider.' },
  });
  // Updating works for Codex, while gemini is a known provider that is refused with 500, unlike
  // the unknown one above with 400.
  expect(await call('/codex/update-cli', 'POST')).toMatchObject({ status: 200 });
  expect(await call('/gemini/update-cli', 'POST')).toMatchObject({
    status: 500,
    body: { error: 'CLI updates are supported for Codex and Claude Code only.' },
  });
});
