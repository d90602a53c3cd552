export { registerAccountRoute } from './account';
export { registerSettingsRoutes } from './settings';
export { registerHealthRoute, registerHomeRoute } from './status';
