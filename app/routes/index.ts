export { registerAccountRoute } from './account';
export { serveLiveBars } from './live-socket';
export { registerSettingsRoutes } from './settings';
export { registerHealthRoute, registerHomeRoute, registerProviderStatusRoute } from './status';
