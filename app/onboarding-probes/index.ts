export { registerOnboardingRoutes } from './routes';
