import { normalizeTelemetryEndpointGroup } from '../../../shared/redaction';
import { durationBucket, statusCodeBucket } from './buckets';
import { reportError, trackEvent } from './page-telemetry';

/** Panels poll constantly, so only a read this slow is worth reporting. */
const SLOW_READ_MS = 10_000;

export interface SettledRequest {
  method: string;
  path: string;
  /** Null when there was no response. */
  status: number | null;
  durationMs: number;
  /** Why the call failed, if it did. */
  error?: unknown;
}

/** Measures calls of the API and reports those that fail through no fault of the caller. */
export function trackApiRequest(request: SettledRequest): void {
  const { method, path, status, durationMs, error } = request;
  const failed = 'error' in request;
  if (!failed && method === 'GET' && durationMs < SLOW_READ_MS) return;
  const params = {
    feature: 'api',
    action: method.toLowerCase(),
    status: failed ? 'error' : 'success',
    endpoint_group: normalizeTelemetryEndpointGroup(path),
    duration_bucket: durationBucket(durationMs),
    status_code_bucket: statusCodeBucket(status),
  };
  trackEvent('api_request', params);
  if (failed && (status === null || status >= 500)) {
    reportError(error, { source: 'api', context: params });
  }
}
