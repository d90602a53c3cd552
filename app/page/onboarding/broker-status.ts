import {
  setAlpacaConnection,
  setIbConnection,
  type OnboardingBrokerId,
} from '../foundation/onboarding';

/** The server trades at this broker now, so no earlier "ok" may vouch for another one. */
export function noteBrokerSaved(broker: OnboardingBrokerId): void {
  if (broker !== 'alpaca') setAlpacaConnection('idle');
  if (broker !== 'ib') setIbConnection('idle');
}
