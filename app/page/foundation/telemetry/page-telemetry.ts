/*
 * Creates the page's one telemetry instance from the real configuration, analytics and token
 * reader, and exports its functions for shared use.
 */
import { readApiToken } from '../api/token';
import { buildSettings } from '../build-settings';
import { startAnalytics } from './analytics';
import { readTelemetryConfig } from './config';
import { createTelemetry } from './telemetry';

export const { initTelemetry, trackEvent, reportError, setTelemetryUser } = createTelemetry({
  readConfig: readTelemetryConfig,
  startAnalytics,
  readToken: readApiToken,
  analyticsDebug: buildSettings.analyticsDebug,
});
