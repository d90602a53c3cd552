import {
  nextOnboardingStep,
  onboardingTelemetryParams,
  type OnboardingStepId,
} from '../foundation/onboarding';
import { trackEvent, type TelemetryParams } from '../foundation/telemetry';

/** Sends a usage event with the user's choices so far. `extra` overrides any of its parameters. */
export function trackOnboardingAction(
  action: string,
  screenName: OnboardingStepId,
  extra: TelemetryParams = {},
): void {
  trackEvent('onboarding_step', {
    feature: 'onboarding',
    action,
    status: 'selected',
    screen_name: screenName,
    ...onboardingTelemetryParams(),
    ...extra,
  });
}

/** What a step's "Continue" does. */
export function continueFrom(step: OnboardingStepId): void {
  trackOnboardingAction('continue', step, { status: 'success' });
  nextOnboardingStep();
}
