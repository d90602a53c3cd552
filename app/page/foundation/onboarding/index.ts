export * from './api';
export { openBrokerLink } from './broker-links';
export {
  beginsWithOnboarding,
  completeOnboarding,
  onboardingTelemetryParams,
  readOnboardingQueryParam,
  takeMission,
} from './completion';
export { endFirstVideoOffer, isFirstVideoOffered } from './first-video';
export { IbAccountBadge } from './ib-account-badge';
export { getOnboardingPersistence } from './persistence';
export * from './state';
export * from './store';
export { useAgentDetection } from './use-agent-detection';
