import type { BrokerId } from '../../shared/broker-records';
import {
  brokerIds,
  fetchBrokerInUse,
  setAlpacaConnection,
  setIbConnection,
  updateOnboardingState,
} from '../foundation/onboarding';

/** Resets the other brokers' test results, since the server now uses this one. */
export function resetOtherConnections(broker: BrokerId): void {
  if (broker !== 'alpaca') setAlpacaConnection('idle');
  if (broker !== 'ib') setIbConnection('idle');
}

/**
 * Keeps the real broker that is already in use, as when the wizard opens in another browser.
 * Otherwise just clicking "Continue" would switch all windows to the simulation.
 */
export async function keepBrokerInUse(): Promise<void> {
  const reply = await fetchBrokerInUse().catch(() => null);
  const inUse = brokerIds.find((id) => id === reply?.broker);
  if (!inUse || inUse === 'simulation') return;
  updateOnboardingState(({ broker }) =>
    broker.selected === 'simulation' ? { broker: { selected: inUse, isKept: true } } : {},
  );
}
