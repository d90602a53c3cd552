import type { Express } from 'express';
import { createLogger } from '../platform/logger';
import { sendFailure } from '../platform/send-failure';
import { NotFoundError } from '../shared/errors';
import type { AgentProbesReply } from '../shared/onboarding';
import { isAgentId, probeAgent, probeAllAgents } from './agent-probes';
import { openAgentInstallTerminal } from './installers/terminal';

const logger = createLogger('Onboarding');

const readAgentId = (text: string) => text.trim().toLowerCase();
const describeUnknown = (agent: string) => `Unknown AI agent: ${agent}`;

export function registerAgentRoutes(application: Express): void {
  application.get('/api/onboarding/ai-agents', async (_request, reply) => {
    const agents = await probeAllAgents();
    const checkedAt = new Date().toISOString();
    reply.json({ success: true, agents, checkedAt } satisfies AgentProbesReply);
  });

  application.post('/api/onboarding/ai-agents/:agent/test', async (request, reply) => {
    const agent = readAgentId(request.params.agent);
    const probe = isAgentId(agent)
      ? await probeAgent(agent)
      : { agent, status: 'hard_fail', error: describeUnknown(agent) };
    reply.json({ success: probe.status === 'ok', agent: probe });
  });

  application.post('/api/onboarding/ai-agents/:agent/install', async (request, reply) => {
    const agent = readAgentId(request.params.agent);
    if (!isAgentId(agent)) throw new NotFoundError(describeUnknown(agent));
    try {
      reply.json(await openAgentInstallTerminal(agent));
    } catch (error) {
      sendFailure(reply, error, { logger, title: 'Failed to open installer terminal:' });
    }
  });
}
