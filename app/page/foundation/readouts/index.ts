export { summarizeAccountMode, summarizeBrokerStatus } from './broker-status';
export { readDayPhase } from './day-phase';
export { summarizeMarketFeed, summarizeMarketDataStatus } from './market-data-status';
export { summarizeMarketSession } from './market-session';
export { StatusReadout } from './status-readout';
export { intentTones, type StatusSummary } from './status-summary';
