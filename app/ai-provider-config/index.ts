export { createAiProviderCatalog, type AiProviderCatalog } from './catalog';
export { registerAiProviderConfigRoutes } from './routes';
export { readRequestedSelection } from './selection';
