export { createAiProviderCatalog, type AiProviderCatalog } from './catalog';
