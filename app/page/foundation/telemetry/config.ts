/*
 * Settles the telemetry configuration at run time by laying one answer over the defaults of the
 * build. The answer comes from the desktop bridge if `window` has one, otherwise from the API.
 * Only one of the two is asked: a failing bridge leads to the defaults, not to the server.
 */
import type { DesktopBridge, TelemetryRuntimeConfig } from '../../../shared/desktop-bridge';
import { apiOrigin } from '../api/api-origin';
import { buildSettings } from '../build-settings';

const ANSWER_TIMEOUT_MS = 10_000;

function defaultTelemetryConfig(): TelemetryRuntimeConfig {
  return {
    enabled: buildSettings.telemetryEnabled,
    errorEndpoint: buildSettings.telemetryErrorEndpoint ?? '',
    appVersion: buildSettings.appVersion || null,
    platform: navigator.platform || 'web',
    buildChannel: buildSettings.buildChannel,
    environment: buildSettings.mode,
    isPackaged: false,
  };
}

async function askServer(): Promise<Partial<TelemetryRuntimeConfig>> {
  const reply = await fetch(`${apiOrigin}/api/telemetry/config`, {
    signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS),
  });
  // An error status counts as an empty answer, which leaves the defaults in force.
  return reply.ok ? ((await reply.json()) as Partial<TelemetryRuntimeConfig>) : {};
}

/** Reads the config from the desktop process, else from the server, else from the build. */
export async function readTelemetryConfig(): Promise<TelemetryRuntimeConfig> {
  const { nimbrelTelemetry } = window as Partial<DesktopBridge>;
  const answer = nimbrelTelemetry ? nimbrelTelemetry.getConfig() : askServer();
  // The later spread wins, so fields in the answer replace the defaults and absent ones keep them.
  // A rejection, including the timeout, becomes an empty answer.
  return { ...defaultTelemetryConfig(), ...(await answer.catch(() => ({}))) };
}
