export { OnboardingRoot } from './onboarding-root';
