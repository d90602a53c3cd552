/*
 * Checks which settled requests become an `api_request` event and which are also reported as
 * errors. Both receivers are mocked, so only the decision and the bucketed parameters are tested.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { trackApiRequest } from './api-requests';
import { reportError, trackEvent } from './page-telemetry';

vi.mock('./page-telemetry', () => ({ reportError: vi.fn(), trackEvent: vi.fn() }));
afterEach(() => void vi.clearAllMocks());

const error = new Error('x');

// Each row holds a request, the expected status, duration bucket and status code bucket, or null
// for no event, and whether an error is reported. The first two rows lie on either side of the
// 10,000 ms limit for reads.
test.each([
  ['a quick read', { method: 'GET', status: 200, durationMs: 9_999 }, null, false],
  [
    'a slow read',
    { method: 'GET', status: 200, durationMs: 10_000 },
    ['success', 'gte_10s', '2xx'],
    false,
  ],
  [
    'a quick write',
    { method: 'POST', status: 200, durationMs: 40 },
    ['success', 'lt_250ms', '2xx'],
    false,
  ],
  [
    'a 4xx response',
    { method: 'POST', status: 404, durationMs: 40, error },
    ['error', 'lt_250ms', '4xx'],
    false,
  ],
  [
    'a 5xx response',
    { method: 'GET', status: 502, durationMs: 999, error },
    ['error', '250ms_1s', '5xx'],
    true,
  ],
  [
    'an unreachable server',
    { method: 'GET', status: null, durationMs: 40, error },
    ['error', 'lt_250ms', 'unknown'],
    true,
  ],
] as const)('tracks or skips %s', (_title, request, expected, isReported) => {
  // Successful rows have no `error` key at all, because `trackApiRequest` tests for the key and
  // not for its value.
  trackApiRequest({ ...request, path: '/api/orders/123/cancel' });
  if (expected) {
    const [status, duration_bucket, status_code_bucket] = expected;
    const params = {
      feature: 'api',
      action: request.method.toLowerCase(),
      endpoint_group: '/api/orders/:id/cancel',
      status,
      duration_bucket,
      status_code_bucket,
    };
    expect(trackEvent).toHaveBeenCalledExactlyOnceWith('api_request', params);
  } else {
    expect(trackEvent).not.toHaveBeenCalled();
  }
  // A 404 is tracked but not reported; a 502 or a missing response is both.
  expect(reportError).toHaveBeenCalledTimes(isReported ? 1 : 0);
});
