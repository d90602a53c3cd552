import {
  setAlpacaConnection,
  setIbConnection,
  type OnboardingBrokerId,
} from '../foundation/onboarding';

/** Resets the other brokers' test results, since the server now uses this one. */
export function resetOtherConnections(broker: OnboardingBrokerId): void {
  if (broker !== 'alpaca') setAlpacaConnection('idle');
  if (broker !== 'ib') setIbConnection('idle');
}
