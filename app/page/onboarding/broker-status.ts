import type { BrokerId } from '../../shared/broker-records';
import { setAlpacaConnection, setIbConnection } from '../foundation/onboarding';

/** Resets the other brokers' test results, since the server now uses this one. */
export function resetOtherConnections(broker: BrokerId): void {
  if (broker !== 'alpaca') setAlpacaConnection('idle');
  if (broker !== 'ib') setIbConnection('idle');
}
