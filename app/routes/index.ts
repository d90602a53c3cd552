export { registerAccountRoute } from './account';
export { registerSettingsRoutes } from './settings';
export { registerHealthRoute, registerHomeRoute, registerProviderStatusRoute } from './status';
