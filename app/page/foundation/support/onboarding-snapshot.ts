/*
 * Condenses the wizard's saved state into one flat record for support. The selected broker decides
 * which trading mode and connection status are reported; the connections of the others are left
 * out.
 */
import { readDateText } from '../../../shared/value-readers';
import type { OnboardingState } from '../onboarding/state';

/** The user's choices in the first-run wizard, without credentials. */
export function buildOnboardingSnapshot(state: OnboardingState) {
  const { agents, broker, alpaca, ib } = state;
  // The keys must match the values of `broker.selected`. Simulation has no connection, hence its
  // null status, and only Alpaca takes its mode from the state.
  const connections = {
    simulation: { tradingMode: 'simulation', status: null },
    ib: { tradingMode: 'ib', status: ib.connection.status },
    alpaca: { tradingMode: alpaca.mode, status: alpaca.connection.status },
  };
  const { tradingMode, status } = connections[broker.selected];
  return {
    schemaVersion: state.schemaVersion,
    step: state.step,
    completed: state.completed,
    startedAt: readDateText(state.startedAt),
    lastSavedAt: readDateText(state.lastSavedAt),
    completedAt: readDateText(state.completedAt),
    mission: state.mission.selected,
    aiAgent: agents.selected,
    broker: broker.selected,
    tradingMode,
    brokerConnectionStatus: status,
    agentStatuses: {
      claude: agents.claude.status,
      codex: agents.codex.status,
      gemini: agents.gemini.status,
    },
  };
}
