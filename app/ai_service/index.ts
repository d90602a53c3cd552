export { prepareGeminiRun } from './gemini-run';
export { extractStderrTail } from './output-tail';
export { findReportedError, readErrorMessage, type ToolOutput } from './failure-reason';
export {
  describeStartFailure,
  describeToolFailure,
  readToolFailure,
  type ToolFailure,
} from './tool-failure';
export { registerAiServiceRoutes } from './routes';
export { AiIntegrationService } from './service';
export { withTemporaryFolder } from './temporary-folder';
export type * from './types';
export { resolveCliCommand, resolveGeminiCliCommand } from './agent-tools';
export { readPromptTemplate, renderPrompt, resolvePromptFile } from './prompt-templates';
