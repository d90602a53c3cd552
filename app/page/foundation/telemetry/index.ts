export { trackApiRequest, type SettledRequest } from './api-requests';
export { durationBucket } from './buckets';
export type { TelemetryParams } from './names';
export { initTelemetry, reportError, setTelemetryUser, trackEvent } from './page-telemetry';
