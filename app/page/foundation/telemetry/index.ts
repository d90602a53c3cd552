export { trackApiRequest, type SettledRequest } from './api-requests';
export { durationBucket } from './buckets';
export type { ErrorReportOptions } from './error-report';
export type { TelemetryEventName, TelemetryParams } from './names';
export { initTelemetry, reportError, setTelemetryUser, trackEvent } from './page-telemetry';
