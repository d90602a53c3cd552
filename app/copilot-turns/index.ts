export { CopilotError, isMissingToolError } from './copilot-error';
export { runCopilotTurn } from './run-turn';
export { TOOL_CALLS_BEGIN, TOOL_CALLS_END, DRAFT_BEGIN, DRAFT_END } from './stream-markers';
export { createToolCallFilter } from './tool-call-filter';
export type * from './types';
