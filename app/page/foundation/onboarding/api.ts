import type {
  AgentInstallReply,
  AgentProbesReply,
  AlpacaTestReply,
  AlpacaTestRequest,
  IbTestReply,
  IbTestRequest,
  SimulationApplyReply,
} from '../../../shared/onboarding';
import { apiHttp } from '../api';
import type { AiAgentId } from './state';

const basePath = '/api/onboarding';

/** Looks for the agent tools on this computer. */
export function fetchOnboardingAgents(): Promise<AgentProbesReply> {
  return apiHttp.get(`${basePath}/ai-agents`, { timeoutMs: 12_000 });
}

/** Opens a terminal that installs the tool. */
export function postAgentInstall(agent: AiAgentId): Promise<AgentInstallReply> {
  return apiHttp.post(`${basePath}/ai-agents/${agent}/install`, {}, { timeoutMs: 8_000 });
}

export function postAlpacaTest(request: AlpacaTestRequest): Promise<AlpacaTestReply> {
  return apiHttp.post(`${basePath}/brokers/alpaca/test`, request, { timeoutMs: 16_000 });
}

export function postIbTest(request: IbTestRequest): Promise<IbTestReply> {
  return apiHttp.post(`${basePath}/brokers/ib/test`, request, { timeoutMs: 30_000 });
}

/** Trades with play money from now on. */
export function postSimulationApply(): Promise<SimulationApplyReply> {
  return apiHttp.post(`${basePath}/brokers/simulation/apply`);
}
