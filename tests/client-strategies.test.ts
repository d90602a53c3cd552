import { appendFileSync, existsSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { StrategyInfographicReply } from '../app/shared/client-strategies';
import type { StrategyExecutionListReply } from '../app/shared/strategy-executions';
import { installAgentToolStandIns, type AgentToolStandIns } from '../stand-ins/agent-tools';
import { startServer, type Call, type TestServer } from './helpers/server';

let tools: AgentToolStandIns;
let server: TestServer;
// The tools come first, because the server finds them through the environment that it is started
// with.
beforeAll(async () => {
  tools = installAgentToolStandIns();
  server = await startServer({ env: tools.env });
});
afterAll(async () => {
  await server.stop();
  tools.stop();
});

const strategies = '/api/client-strategies';
const executions = '/api/client-strategy-executions';
/**
 * Without a body, the key is left out altogether instead of being passed as undefined.
 */
const ask = (address: string, method: string, body?: unknown) =>
  server.call(address, { method, ...(body === undefined ? {} : { body }) });
const refusal = (status: number, error: string) => ({ status, body: { success: false, error } });

test('saves, merges, lists and deletes strategies of the signed-in user', async () => {
  expect(await server.call(strategies)).toEqual({
    status: 200,
    body: { success: true, strategies: [] },
  });
  // The id in the address wins over the one in the body: b is saved as a. A first save gets
  // version 1.
  expect(await ask(`${strategies}/a`, 'PUT', { id: 'b', name: 'A' })).toMatchObject({
    status: 200,
    body: { success: true, strategy: { id: 'a', name: 'A', version: 1 } },
  });
  // The date in 2100 puts c ahead of a, which was saved just now, since the list runs from new to
  // old. The empty object has no id and appears in none of the counters.
  const newer = { id: 'c', updatedAt: '2100-01-01T00:00:00Z' };
  expect(await ask(`${strategies}/sync`, 'POST', { strategies: [newer, {}] })).toMatchObject({
    body: { strategies: [{ id: 'c' }, { id: 'a' }], stats: { added: 1, updated: 0, unchanged: 0 } },
  });
  // The strategy comes back exactly as it was synced: toEqual would fail on an added version or
  // name.
  expect(await server.call(`${strategies}/c`)).toEqual({
    status: 200,
    body: { success: true, strategy: newer },
  });
  expect(await ask(`${strategies}/c`, 'DELETE')).toEqual({
    status: 200,
    body: { success: true, deletedInfographic: false },
  });
  expect(await server.call(strategies)).toMatchObject({ body: { strategies: [{ id: 'a' }] } });
});

test('logs, filters, closes and aggregates executions', async () => {
  const entry = { id: '1', strategyId: 's', symbol: 'AAPL', status: 'live_submitted' };
  // The index serves as id and as minute, so id 3 is the newest. Strategy s owns the ids 0, 2 and
  // 3, and t owns id 1.
  for (const [index, strategyId] of ['s', 't', 's', 's'].entries()) {
    const createdAt = `2026-03-02T15:0${index}:00.000Z`;
    const body = { ...entry, id: String(index), strategyId, createdAt };
    expect(await ask(executions, 'POST', body)).toEqual({ status: 200, body: { success: true } });
  }
  // The total is counted before the limit applies: s has three executions, of which the two newest
  // are returned.
  expect(await server.call(`${executions}?strategyId=s&limit=2`)).toMatchObject({
    body: { success: true, executions: [{ id: '3' }, { id: '2' }], total: 3 },
  });
  // A limit that isn't a number is ignored rather than refused.
  expect(await server.call(`${executions}?limit=abc`)).toMatchObject({ body: { total: 4 } });
  // The loss is sent as a text on purpose; the performance below has to contain it as the number
  // -7.5.
  const close = { exitPrice: 12, pnl: '-7.5' };
  expect(await ask(`${executions}/3/close`, 'PUT', close)).toMatchObject({ status: 200 });
  // The two counts have different scopes. The signals are those of strategy s, while
  // totalExecutions covers all four, in spite of the filter.
  expect(await server.call('/api/client-strategy-performance?strategyId=s')).toMatchObject({
    body: { performance: [{ totalSignals: 3, totalPnl: -7.5, losses: 1 }], totalExecutions: 4 },
  });

  // The lines go straight into the server's log, which is much faster than 2500 requests. They
  // belong to strategy u, so they don't disturb the other counts, and although all have the id 1,
  // each is counted.
  const line = `${JSON.stringify({ ...entry, strategyId: 'u' })}\n`;
  appendFileSync(path.join(server.folder, 'data/strategy_executions.jsonl'), line.repeat(2500));
  const { body } = await server.call(`${executions}?strategyId=u&limit=5000`);
  const list = body as StrategyExecutionListReply;
  // The requested 5000 are cut to 2000, while the total still tells how many there are.
  expect([list.executions.length, list.total]).toEqual([2000, 2500]);
});

// Each row holds an address, the call, the status and the error. The image rows send no sign-in
// and still get 400 or 404 instead of 401, because pictures are public. In one of them the slash
// is encoded, as a client would otherwise resolve the two dots before sending.
test.each<[string, Call, number, string]>([
  [`${strategies}/x`, {}, 404, 'Strategy not found.'],
  [`${strategies}/x`, { method: 'DELETE' }, 404, 'Strategy not found.'],
  [`${strategies}/x`, { method: 'PUT', body: {} }, 400, 'Strategy body with id is required.'],
  [`${strategies}/sync`, { method: 'POST', body: [] }, 400, 'strategies array is required.'],
  [executions, { method: 'POST', body: { id: '1' } }, 400, 'strategyId is required.'],
  [executions, { method: 'POST', body: { strategyId: {} } }, 400, 'strategyId must be a text.'],
  [
    executions,
    { method: 'POST', body: { strategyId: 'a', createdAt: {} } },
    400,
    'createdAt must be a time.',
  ],
  [
    `${executions}/3/close`,
    { method: 'PUT', body: { closedAt: {} } },
    400,
    'closedAt must be a time.',
  ],
  [
    `${strategies}/a`,
    { method: 'PUT', body: { id: 'a', name: 5 } },
    400,
    'Strategy name must be a text.',
  ],
  [
    executions,
    { method: 'POST', body: { strategyId: 'a', pnl: {} } },
    400,
    'pnl must be a number.',
  ],
  [
    executions,
    { method: 'POST', body: { strategyId: 'a', symbol: {} } },
    400,
    'symbol must be a text.',
  ],
  [`${executions}/x/close`, { method: 'PUT', body: {} }, 404, 'Execution not found.'],
  [`${executions}/3/close`, { method: 'PUT', body: { pnl: 'x' } }, 400, 'pnl must be a number.'],
  [
    `${strategies}/x/infographic`,
    { method: 'POST' },
    404,
    'Strategy not found for infographic generation.',
  ],
  ['/src/images/generated/.a.png', { headers: {} }, 400, 'Invalid image filename.'],
  ['/src/images/generated/..%2Fa.png', { headers: {} }, 400, 'Invalid image filename.'],
  ['/src/images/generated/a.png', { headers: {} }, 404, 'Generated infographic not found.'],
  [strategies, { headers: {} }, 401, 'Authentication required.'],
])('%s %j returns %i', async (address, call, status, error) => {
  expect(await server.call(address, call)).toMatchObject(refusal(status, error));
});

test('Codex draws an infographic, which is public and deleted with its strategy', async () => {
  // The filename is made from the name in lower case, with each run of other characters as one
  // dash: the two spaces, and the slash with its spaces, both shrink to a single dash, and the
  // exclamation mark disappears.
  const strategy = { id: 'p', name: 'RSI  Bounce / v2!', version: 3 };
  // The strategy travels in the request and hasn't been saved before. Drawing saves it and raises
  // its version from 3 to 4; the second drawing below relies on that, as it sends only the id.
  const drawn = await ask(`${strategies}/p/infographic`, 'POST', { strategy });
  expect(drawn).toMatchObject({
    status: 200,
    body: {
      success: true,
      provider: 'codex',
      strategyId: 'p',
      strategyName: strategy.name,
      filename: expect.stringMatching(/^rsi-bounce-v2-\d+\.png$/) as string,
      strategy: { ...strategy, version: 4, infographic: { provider: 'codex' } },
    },
  });
  const { imageUrl, imagePath } = drawn.body as StrategyInfographicReply;
  // The agent writes the file itself, so the prompt must name the same path that the reply
  // reports.
  expect(tools.readCalls().at(-1)?.input).toContain(`Save image to: ${imagePath}\n`);
  // A plain fetch sends no sign-in, which proves that the picture is public.
  const picture = await fetch(imageUrl);
  expect(picture.headers.get('content-type')).toBe('image/png');
  expect(imageUrl.startsWith(`${server.url}/src/images/generated/`)).toBe(true);

  tools.behave('codex', 'login');
  expect(await ask(`${strategies}/p/infographic`, 'POST')).toMatchObject({
    status: 500,
    body: {
      success: false,
      provider: 'codex',
      error: expect.stringContaining('codex login') as string,
    },
  });
  // The failed second drawing must not have detached the first picture, or there would be nothing
  // to delete here.
  expect(await ask(`${strategies}/p`, 'DELETE')).toMatchObject({
    body: { deletedInfographic: true },
  });
  expect(existsSync(imagePath)).toBe(false);
});
