import type { Express, Request } from 'express';
import { readTelemetryConfig, type TelemetryDefaults } from './config';
import { reportRouteError } from './report-route-error';

export { readAppVersion, readTelemetryConfig } from './config';

export function createTelemetry(defaults: TelemetryDefaults) {
  return {
    /** For pages in a browser. The desktop process has its own way to return the configuration. */
    registerRoute(application: Express): void {
      application.get('/api/telemetry/config', (_request, reply) => {
        reply.json(readTelemetryConfig(defaults));
      });
    },
    reportRouteError: (request: Request, error: unknown): void =>
      reportRouteError(request, error, readTelemetryConfig(defaults)),
  };
}
