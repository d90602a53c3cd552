export { answerApiErrors } from './api-errors';
export { guardApi } from './api-guard';
export { applyProjectVariables, readServerConfig } from './config';
export { admitOrigins, createOriginCheck } from './cross-origin';
export { addLocalCloud, openPageBuild } from './page-build';
export { registerAccountRoute } from './routes/account';
export { serveLiveBars } from './routes/live-socket';
export { registerSettingsRoutes } from './routes/settings';
export {
  registerHealthRoute,
  registerHomeRoute,
  registerProviderStatusRoute,
} from './routes/status';
export { stopAtEnd } from './shutdown';
