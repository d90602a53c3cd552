import type { AgentProbe, ConnectionStatus } from '../../../shared/onboarding';
import { createStore, useStore } from '../store';
import { getOnboardingPersistence, normalizePersistedOnboardingState } from './persistence';
import {
  aiAgentIds,
  createDefaultOnboardingState,
  isStepAllowed,
  onboardingStepIds,
  type AgentState,
  type AiAgentId,
  type AlpacaConnectionState,
  type IbConnectionState,
  type OnboardingState,
  type OnboardingStepId,
} from './state';

const store = createStore(createDefaultOnboardingState());

export const getOnboardingState = store.get;
export const subscribeOnboardingState = store.subscribe;
/** Merges the fields into the state. */
export const updateOnboardingState = store.set;

export const useOnboardingState = (): OnboardingState => useStore(store);

/** Returns the next allowed step in the given direction, or `from` if there is none. */
function findStep(from: OnboardingStepId, direction: 1 | -1): OnboardingStepId {
  let index = onboardingStepIds.indexOf(from) + direction;
  while (onboardingStepIds[index] && !isStepAllowed(onboardingStepIds[index]!, store.get().broker))
    index += direction;
  return onboardingStepIds[index] ?? from;
}

/** Advances, and marks the current step as completed. */
export function nextOnboardingStep(): void {
  updateOnboardingState(({ step, completed }) => {
    const next = findStep(step, 1);
    if (next === step) return {};
    return { step: next, completed: [...new Set([...completed, step])] };
  });
}

export function previousOnboardingStep(): void {
  updateOnboardingState(({ step }) => ({ step: findStep(step, -1) }));
}

/** Does nothing unless the step is completed and allowed. */
export function goToOnboardingStep(step: OnboardingStepId): void {
  updateOnboardingState(({ completed, broker }) =>
    completed.includes(step) && isStepAllowed(step, broker) ? { step } : {},
  );
}

/** Replaces the agent's status and discards its earlier details. */
export function setAgentStatus(
  agent: AiAgentId,
  status: ConnectionStatus,
  details: Omit<AgentState, 'status'> = {},
): void {
  updateOnboardingState(({ agents }) => ({
    agents: { ...agents, [agent]: { ...details, status } },
  }));
}

/** Stores the probe results, and selects a working tool if the selected one doesn't work. */
export function applyAgentProbe(probes: AgentProbe[]): void {
  updateOnboardingState(({ agents: known }) => {
    const found = probes.map(({ agent, ...details }) => [agent, details] as const);
    const agents: OnboardingState['agents'] = { ...known, ...Object.fromEntries(found) };
    if (agents[agents.selected].status !== 'ok') {
      agents.selected = aiAgentIds.find((id) => agents[id].status === 'ok') ?? agents.selected;
    }
    return { agents };
  });
}

export function setAlpacaConnection(
  status: ConnectionStatus,
  details: Omit<AlpacaConnectionState, 'status'> = {},
): void {
  updateOnboardingState(({ alpaca }) => ({
    alpaca: { ...alpaca, connection: { ...details, status } },
  }));
}

export function setIbConnection(
  status: ConnectionStatus,
  details: Omit<IbConnectionState, 'status'> = {},
): void {
  updateOnboardingState(({ ib }) => ({ ib: { ...ib, connection: { ...details, status } } }));
}

/** Restores the wizard's saved progress, if it is readable. */
export async function loadPersistedOnboardingState(): Promise<void> {
  const stored = normalizePersistedOnboardingState(await getOnboardingPersistence().load());
  if (stored) updateOnboardingState(stored);
}
