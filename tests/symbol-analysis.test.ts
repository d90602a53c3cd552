import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { isProcessAlive } from './helpers/is-process-alive';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startServer } from './helpers/server';
import market from './recorded/edge-signals.json';

test('agents answer questions about a symbol; predictions and news require a sign-in', async () => {
  const agents = installAgentToolStandIns();
  const server = await startServer({ env: agents.env });
  try {
    const post = (address: string, body: object, headers?: Record<string, string>) =>
      server.call(`/api/ai/${address}`, { method: 'POST', body, ...(headers && { headers }) });
    const context = {
      ...market.context,
      symbolSnapshot: { lastPrice: 100.52, lastUpdate: new Date().toISOString() },
      recentBarsCsv: market.context.recentBarsCsv.join('\n'),
    };
    const question = { symbol: 'AAPL', context, horizonMinutes: 5, targetPercent: 0.5 };

    // The page requests both at once.
    const providers = ['codex', 'claude'];
    const predictions = await Promise.all(
      providers.map((provider) => post('direction-prediction', { ...question, provider })),
    );
    expect(predictions).toMatchObject(
      providers.map((provider) => ({ status: 200, body: { provider, verdict: 'no_edge' } })),
    );
    expect(await post('news-catalyst', { symbol: 'AAPL' })).toMatchObject({
      status: 200,
      body: { success: true, tool: 'Codex', cache: { fromCache: false } },
    });
    for (const address of ['direction-prediction', 'news-catalyst']) {
      expect(await post(address, question, {})).toMatchObject({ status: 401 });
    }
    expect(await post('trade-assistant', question, {})).toMatchObject({
      status: 200,
      body: { success: true, provider: 'gemini' },
    });
    expect(await server.call('/api/ai/runs')).toMatchObject({
      body: {
        runs: ['trade_assistant.response', 'direction.first_touch', 'direction.first_touch'].map(
          (capability) => ({ capability, status: 'completed' }),
        ),
      },
    });
  } finally {
    await server.stop();
    agents.stop();
  }
});

test('a running research ends with the server, and isn’t restarted', async () => {
  const agents = installAgentToolStandIns();
  agents.behave('codex', 'hang', 'leave-child');
  const server = await startServer({ env: agents.env });
  try {
    const answer = server.call('/api/ai/news-catalyst', {
      method: 'POST',
      body: { symbol: 'AAPL' },
    });
    await vi.waitFor(() => expect(agents.readCalls()[0]?.childPid).toBeDefined());
    const ended = server.end();
    expect(await answer).toMatchObject({
      status: 500,
      body: { details: 'The research was stopped.' },
    });
    expect(await ended).toBe(0);
    const runs = agents.readCalls();
    expect(runs).toHaveLength(1);
    expect([runs[0]!.pid, runs[0]!.childPid!].filter(isProcessAlive)).toEqual([]);
    const folder = path.join(server.folder, 'tmp_ai_outputs/ai_news_catalyst');
    expect(readdirSync(folder)).toEqual([]);
  } finally {
    await server.stop();
    agents.stop();
  }
});
