import type { SuccessReply } from '../../../shared/api';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import type {
  BacktestReply,
  BacktestRequest,
  DeploymentListReply,
  PythonStrategyInfographicReply,
  PythonStrategyListReply,
  PythonStrategyMeta,
  PythonStrategyReply,
  PythonStrategySaveRequest,
  RunOnceReply,
  StrategyActivityReply,
  StrategyDeploymentRequest,
  StrategyPerformanceReply,
  StrategyPerformanceView,
  StrategySignalListReply,
  StrategySignalQuery,
  StrategySignalReply,
} from '../../../shared/python-strategies';
import { apiHttp } from './api-http';

const labPath = '/api/python-strategies';
const INFOGRAPHIC_TIMEOUT_MS = 300_000;

const pathOf = (id: string) => `${labPath}/${encodeURIComponent(id)}`;

export async function fetchPythonStrategies(): Promise<PythonStrategyMeta[]> {
  return (await apiHttp.get<PythonStrategyListReply>(labPath)).strategies;
}

/** Fetches the strategy, including its code. */
export async function fetchPythonStrategy(id: string): Promise<PythonStrategyMeta> {
  return (await apiHttp.get<PythonStrategyReply>(pathOf(id))).strategy;
}

export async function postPythonStrategy(
  strategy: PythonStrategySaveRequest,
): Promise<PythonStrategyMeta> {
  return (await apiHttp.post<PythonStrategyReply>(labPath, strategy)).strategy;
}

export async function removePythonStrategy(id: string): Promise<boolean> {
  return (await apiHttp.delete<SuccessReply>(pathOf(id))).success === true;
}

export async function fetchDeployments(): Promise<PythonStrategyMeta[]> {
  return (await apiHttp.get<DeploymentListReply>(`${labPath}/deployments`)).deployments;
}

export async function postStrategyDeploy(
  id: string,
  deployment: StrategyDeploymentRequest,
): Promise<PythonStrategyMeta> {
  return (await apiHttp.post<PythonStrategyReply>(`${pathOf(id)}/deploy`, deployment)).strategy;
}

export async function postStrategyUndeploy(id: string): Promise<PythonStrategyMeta> {
  return (await apiHttp.post<PythonStrategyReply>(`${pathOf(id)}/undeploy`)).strategy;
}

/** Evaluates a deployed strategy now, on the latest closed bar. */
export function postStrategyRunOnce(id: string): Promise<RunOnceReply> {
  return apiHttp.post(`${pathOf(id)}/run-once`);
}

export function postStrategyBacktest(
  id: string,
  request: BacktestRequest = {},
  signal?: AbortSignal,
): Promise<BacktestReply> {
  return apiHttp.post(`${pathOf(id)}/backtest`, request, { signal });
}

export async function fetchStrategyActivity(id: string): Promise<string> {
  return (await apiHttp.get<StrategyActivityReply>(`${pathOf(id)}/activity`)).activity;
}

export async function fetchStrategyPerformance(id: string): Promise<StrategyPerformanceView> {
  return (await apiHttp.get<StrategyPerformanceReply>(`${pathOf(id)}/performance`)).performance;
}

/** Generates an infographic of the strategy, which takes minutes. */
export function postStrategyInfographic(id: string): Promise<PythonStrategyInfographicReply> {
  return apiHttp.post(`${pathOf(id)}/infographic`, {}, { timeoutMs: INFOGRAPHIC_TIMEOUT_MS });
}

export async function fetchStrategySignals(
  query: StrategySignalQuery = {},
): Promise<StrategySignal[]> {
  return (await apiHttp.get<StrategySignalListReply>(`${labPath}/signals`, { query })).signals;
}

export async function postSignalAck(
  signalId: string,
  status: 'approved' | 'dismissed',
): Promise<StrategySignal> {
  const path = `${labPath}/signals/${encodeURIComponent(signalId)}/ack`;
  return (await apiHttp.post<StrategySignalReply>(path, { status })).signal;
}
