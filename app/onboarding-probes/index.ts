export { detectIBPort, type IbDiscovery } from './ib-ports';
export { registerOnboardingRoutes } from './routes';
