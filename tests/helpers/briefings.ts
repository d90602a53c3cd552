import { readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import type { AiPromptRequest, AiPromptResult } from '../../app/ai_service';
import { registerBriefingRoutes } from '../../app/briefings';
import type { BriefingJob } from '../../app/shared/briefing-jobs';
import { serveRoutes } from './area-routes';
import { dataRoot } from './own-data-root';

/**
 * The briefing routes with a clock and an agent that the test controls. Stopped when the test ends.
 */
export async function startBriefings(answer: string) {
  /** A Tuesday, 10:04 in New York. */
  const clock = { now: Date.parse('2025-03-04T15:04:05.123Z') };
  const agent = vi.fn((_request: AiPromptRequest) => Promise.resolve(answer));
  const routes = await serveRoutes('/api/ai', (application) =>
    registerBriefingRoutes(application, {
      aiIntegrationService: {
        runPrompt: async (request) => ({ text: await agent(request) }) as AiPromptResult,
      },
      aiProviders: {
        resolveProviderRuntimeConfig: () => ({ model: 'chosen', reasoningEffort: '' }),
      },
      now: () => clock.now,
    }),
  );
  onTestFinished(async () => {
    await routes.stop();
    vi.unstubAllEnvs();
    for (const name of readdirSync(dataRoot))
      rmSync(path.join(dataRoot, name), { recursive: true });
  });

  return {
    ...routes,
    clock,
    agent,

    /** Holds the next agent run until the returned function is called. */
    holdNextRun: () => {
      let release!: () => void;
      const held = new Promise<string>((resolve) => (release = () => resolve(answer)));
      agent.mockReturnValueOnce(held);
      return release;
    },

    /** Polls a job until it reaches the phase. */
    waitForJob: <Job extends BriefingJob<unknown>>(jobPath: string, phase: Job['phase']) =>
      vi.waitFor(async () => {
        const { job } = (await routes.call<{ job: Job }>(jobPath)).body;
        expect(job.phase).toBe(phase);
        return job;
      }),
  };
}
