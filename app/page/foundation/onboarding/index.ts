export * from './api';
export {
  beginsWithOnboarding,
  completeOnboarding,
  onboardingTelemetryParams,
  readOnboardingQueryParam,
} from './completion';
export { endFirstVideoOffer, isFirstVideoOffered } from './first-video';
export {
  getOnboardingPersistence,
  isOnboardingCompleted,
  normalizePersistedOnboardingState,
} from './persistence';
export * from './state';
export * from './store';
