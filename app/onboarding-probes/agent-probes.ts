/** Checks which agent tools are installed, by running each with `--version`. */
import { resolveCliCommand, resolveGeminiCliCommand } from '../ai_service';
import { firstLine, tail } from '../platform/process-output';
import { runToCompletion } from '../platform/run-to-completion';
import { APP_FILES_ROOT, buildChildProcessEnv } from '../python-runtime';
import { agentDisplayNames, type AiProviderId } from '../shared/ai-providers';
import { errorMessage } from '../shared/errors';
import type { AgentProbe } from '../shared/onboarding';

const PROBE_TIMEOUT_MS = 5_000;

/** Finds the command of each tool. In the order of every reply. */
const AGENT_PROBES: Record<AiProviderId, () => string> = {
  claude: () => resolveCliCommand('claude', 'QELT_CLAUDE_CLI'),
  codex: () => resolveCliCommand('codex', 'QELT_CODEX_CLI'),
  gemini: () => resolveGeminiCliCommand(),
};

export const isAgentId = (id: string): id is AiProviderId => Object.hasOwn(AGENT_PROBES, id);

async function readVersion(command: string, timeoutMs: number): Promise<string> {
  const { exitCode, timedOut, stdout, stderr } = await runToCompletion(command, ['--version'], {
    cwd: APP_FILES_ROOT,
    env: buildChildProcessEnv(),
    timeoutMs,
  });
  if (timedOut) throw new Error(`Timed out after ${timeoutMs}ms.`);
  if (exitCode !== 0) throw new Error(tail(stderr || stdout) || `Exited with code ${exitCode}.`);
  return firstLine(stdout) || firstLine(stderr);
}

/** Never rejects: a tool that is missing, fails or hangs is a `hard_fail` with the reason. */
export async function probeAgent(
  agent: AiProviderId,
  timeoutMs = PROBE_TIMEOUT_MS,
): Promise<AgentProbe> {
  const label = agentDisplayNames[agent];
  const command = AGENT_PROBES[agent]();
  const startedAt = Date.now();
  const outcome = await readVersion(command, timeoutMs).then(
    (version) => ({ status: 'ok' as const, version }),
    (error: unknown) => ({
      status: 'hard_fail' as const,
      error: errorMessage(error, `${command} could not be started.`),
    }),
  );
  const latencyMs = Date.now() - startedAt;
  return { agent, label, command, ...outcome, latencyMs, checkedAt: new Date().toISOString() };
}

export function probeAllAgents(): Promise<AgentProbe[]> {
  const agents = Object.keys(AGENT_PROBES).filter(isAgentId);
  return Promise.all(agents.map((agent) => probeAgent(agent)));
}
