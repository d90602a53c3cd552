import type { Express, Request } from 'express';
import { readTelemetryConfig, type TelemetryDefaults } from './config';
import { reportRouteError } from './report-route-error';

export { readAppVersion } from './config';

interface Telemetry {
  /** For pages without the desktop process, which has an answer of its own. */
  registerRoute: (application: Express) => void;
  reportRouteError: (request: Request, error: unknown) => void;
}

export function createTelemetry(defaults: TelemetryDefaults): Telemetry {
  return {
    registerRoute(application) {
      application.get('/api/telemetry/config', (_request, reply) => {
        reply.json(readTelemetryConfig(defaults));
      });
    },
    reportRouteError: (request, error) =>
      reportRouteError(request, error, readTelemetryConfig(defaults)),
  };
}
