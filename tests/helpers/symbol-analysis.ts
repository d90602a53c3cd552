import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { expect, vi } from 'vitest';
import { createAiProviderCatalog } from '../../app/ai-provider-config';
import { AiIntegrationService } from '../../app/ai_service';
import { answerApiErrors } from '../../app/server-core';
import { createHttpApplication, parseJsonBodies } from '../../app/platform/http-application';
import { isProcessAlive } from './is-process-alive';
import { registerSymbolAnalysisRoutes } from '../../app/symbol-analysis';
import { installAgentToolStandIns } from '../../stand-ins/agent-tools';
import { dataRoot } from './own-data-root';

/** The routes on their own port, with the stand-ins' agents. */
export async function startSymbolAnalysis() {
  const agents = installAgentToolStandIns();
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value);
  const aiProviders = createAiProviderCatalog();
  const aiIntegrationService = new AiIntegrationService({
    runLogFile: path.join(dataRoot, 'runs.jsonl'),
  });
  const { application, httpServer } = createHttpApplication();
  application.use(parseJsonBodies());
  registerSymbolAnalysisRoutes(application, { aiIntegrationService, aiProviders });
  application.use(
    '/api',
    answerApiErrors(() => undefined),
  );
  httpServer.listen(0, '127.0.0.1');
  await once(httpServer, 'listening');
  const { port } = httpServer.address() as AddressInfo;

  return {
    agents,
    aiProviders,

    async post(address: string, body: object) {
      const reply = await fetch(`http://127.0.0.1:${port}/api/ai/${address}`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
      });
      return { status: reply.status, body: (await reply.json()) as Record<string, unknown> };
    },

    /** Throws if an agent or one of its children is still running. */
    async stop(): Promise<void> {
      httpServer.close();
      const pids = agents.readCalls().flatMap(({ pid, childPid }) => [pid, childPid ?? pid]);
      await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]));
      agents.stop();
      vi.unstubAllEnvs();
    },
  };
}

export type SymbolAnalysis = Awaited<ReturnType<typeof startSymbolAnalysis>>;
