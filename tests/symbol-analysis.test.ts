import { expect, test } from 'vitest';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startServer } from './helpers/server';
import market from './recorded/edge-signals.json';

test('agents answer questions about a symbol: predictions and news only to the signed-in user', async () => {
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

    // The page asks both at once.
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
