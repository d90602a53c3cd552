export { prepareGeminiRun } from './gemini-run';
export { parseJsonRecord } from './json';
export { extractOutputTail } from './output-tail';
export { AiProviderError } from './provider-error';
export { registerAiServiceRoutes } from './routes';
export { AiIntegrationService } from './service';
export { withTemporaryFolder } from './temporary-folder';
export type * from './types';
