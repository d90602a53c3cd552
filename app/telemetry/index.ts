import type { Express, Request } from 'express';
import { readTelemetryConfig, type TelemetryDefaults } from './config';
import { reportRouteError } from './report-route-error';

export { readAppVersion } from './config';

interface Telemetry {
  /** For pages in a browser. The desktop process has its own way to return the configuration. */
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
