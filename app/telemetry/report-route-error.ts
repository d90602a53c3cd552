import type { Request } from 'express';
import type { TelemetryRuntimeConfig } from '../shared/desktop-bridge';
import { mayReceiveToken } from '../shared/error-reports';
import { errorMessage } from '../shared/errors';
import { normalizeTelemetryEndpointGroup, redactText } from '../shared/redaction';

const MAX_TEXT = 2000;
const MAX_STACK_LINES = 20;
const POST_TIMEOUT_MS = 10_000;

const redact = (text: string) => redactText(text, MAX_TEXT);

function buildReport(request: Request, error: unknown, config: TelemetryRuntimeConfig) {
  const { name, stack = '' } = error instanceof Error ? error : { name: 'Error' };
  return {
    source: 'nimbrel-server',
    severity: 'error',
    fatal: false,
    name: redact(name),
    message: redact(errorMessage(error, 'Unknown server error')),
    stack: redact(stack.split('\n').slice(0, MAX_STACK_LINES).join('\n')),
    context: {
      feature: 'api',
      action: redact(request.method),
      status: 'failed',
      endpoint_group: normalizeTelemetryEndpointGroup(request.originalUrl),
    },
    app: {
      app_version: config.appVersion,
      platform: config.platform,
      build_channel: config.buildChannel,
      environment: config.environment,
      is_packaged: config.isPackaged,
    },
    occurredAt: new Date().toISOString(),
  };
}

/**
 * Posts a route error to the telemetry endpoint with the user's token. Returns at once, and ignores
 * failures, so that the failed request isn't delayed.
 */
export function reportRouteError(
  request: Request,
  error: unknown,
  config: TelemetryRuntimeConfig,
): void {
  const { authorization } = request.headers;
  if (!config.enabled || !authorization || !mayReceiveToken(config.errorEndpoint)) return;
  fetch(config.errorEndpoint, {
    method: 'POST',
    headers: { Authorization: authorization, 'Content-Type': 'application/json' },
    body: JSON.stringify(buildReport(request, error, config)),
    signal: AbortSignal.timeout(POST_TIMEOUT_MS),
  })
    .then((response) => response.body?.cancel())
    .catch(() => undefined);
}
