import path from 'node:path';
import { expect, vi } from 'vitest';
import { createAiProviderCatalog } from '../../app/ai-provider-config';
import { AiIntegrationService } from '../../app/ai_service';
import { registerSymbolAnalysisRoutes } from '../../app/symbol-analysis';
import { installAgentToolStandIns } from '../../stand-ins/agent-tools';
import { serveRoutes } from './area-routes';
import { isProcessAlive } from './is-process-alive';
import { dataRoot } from './own-data-root';

/** The routes on their own port, with the stand-ins' agents. */
export async function startSymbolAnalysis() {
  const agents = installAgentToolStandIns();
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value);
  const aiProviders = createAiProviderCatalog();
  const aiIntegrationService = new AiIntegrationService({
    runLogFile: path.join(dataRoot, 'runs.jsonl'),
  });
  const routes = await serveRoutes('/api/ai/', (application) =>
    registerSymbolAnalysisRoutes(application, { aiIntegrationService, aiProviders }),
  );

  return {
    agents,
    aiProviders,
    post: routes.call,

    /** Throws if an agent or one of its children is still running. */
    async stop(): Promise<void> {
      await routes.stop();
      const pids = agents.readCalls().flatMap(({ pid, childPid }) => [pid, childPid ?? pid]);
      await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]));
      agents.stop();
      vi.unstubAllEnvs();
    },
  };
}

export type SymbolAnalysis = Awaited<ReturnType<typeof startSymbolAnalysis>>;
