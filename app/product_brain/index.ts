export { buildProductBrainContext } from './build-context';
export type { ProductIntent } from './intents';
