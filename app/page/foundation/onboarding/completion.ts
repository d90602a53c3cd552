import { localCloud } from '../firebase';
import { captureOnboardingSnapshot } from '../support';
import { trackEvent, type TelemetryParams } from '../telemetry';
import { offerFirstVideo } from './first-video';
import {
  forgetOnboarding,
  getOnboardingPersistence,
  isOnboardingCompleted,
  markOnboardingCompleted,
} from './persistence';
import type { MissionId, OnboardingState } from './state';
import { getOnboardingState, updateOnboardingState } from './store';

const queryParam = 'onboarding';

/** Of the wizard that has just ended. */
let chosenMission: MissionId | null = null;

/** Returns what the user wants to do first, only once. */
export function takeMission(): MissionId | null {
  const mission = chosenMission;
  chosenMission = null;
  return mission;
}

/** Returns the wizard's query parameter, or null when it is absent. */
export function readOnboardingQueryParam(): string | null {
  return new URLSearchParams(window.location.search).get(queryParam);
}

/** Whether the page opens with the first-run wizard. `?onboarding=fresh` restarts it. */
export function beginsWithOnboarding(): boolean {
  if (readOnboardingQueryParam() === 'fresh') {
    forgetOnboarding();
    return true;
  }
  return !localCloud?.skipsOnboarding && !isOnboardingCompleted();
}

/** What the user chose, for usage events. */
export function onboardingTelemetryParams(
  { mission, agents, broker, alpaca }: OnboardingState = getOnboardingState(),
): TelemetryParams {
  const tradingModes = { simulation: 'simulation', alpaca: alpaca.mode, ib: undefined };
  return {
    mission: mission.selected,
    ai_agent: agents.selected,
    broker: broker.selected,
    trading_mode: tradingModes[broker.selected],
  };
}

/** The wizard won't show again, and the workspace offers its first video once. */
export async function completeOnboarding(): Promise<void> {
  trackEvent('onboarding_complete', {
    feature: 'onboarding',
    action: 'complete',
    status: 'success',
    ...onboardingTelemetryParams(),
  });
  markOnboardingCompleted();
  updateOnboardingState(({ completed }) => ({
    step: 'ready',
    completed: [...new Set([...completed, 'ready' as const])],
    completedAt: new Date().toISOString(),
  }));
  chosenMission = getOnboardingState().mission.selected;
  await getOnboardingPersistence().save(getOnboardingState());
  offerFirstVideo();
  captureOnboardingSnapshot();

  const address = new URL(window.location.href);
  address.searchParams.delete(queryParam);
  window.history.replaceState(window.history.state, '', address);
}
