export { extractOutputTail } from './output-tail';
export { AiProviderError } from './provider-error';
export type * from './types';
