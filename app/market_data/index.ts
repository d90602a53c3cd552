export type * from './types';
export { RealtimeBarAggregator } from './bar-aggregator';
export { normalizeBar, normalizeTick } from './normalizers';
export { parseStreamMessage } from './stream-messages';
