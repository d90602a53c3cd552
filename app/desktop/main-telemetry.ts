import { createLogger } from '../platform/logger';
import type { TelemetryRuntimeConfig } from '../shared/desktop-bridge';
import { errorMessage } from '../shared/errors';
import { parseBooleanSetting } from '../shared/value-readers';
import type { DesktopHost } from './hosts/host';
import type { MainWindow } from './main-window';
import { readShippedConfig } from './shipped-config';
import { readUpdateChannel } from './updates/config';

const logger = createLogger('Telemetry');

/** The kind of failure; "fatal" for errors that end the app or may have corrupted its state. */
export type ReportError = (kind: string, error: unknown, severity?: 'error' | 'fatal') => void;

/** Logs errors of this process and forwards them to the page, which reports them. */
export function createErrorReporter(window: Pick<MainWindow, 'push'>): ReportError {
  return (kind, error, severity = 'error') => {
    const isGiven = Boolean(error);
    const message = errorMessage(error, isGiven ? String(error) : 'The desktop process failed.');
    logger.error(`${kind}:`, error);
    window.push('telemetry:main-error', { kind, message, severity, fatal: severity === 'fatal' });
  };
}

/** Call it for each error, because the user can disable reports at any time. */
export function readTelemetryConfig(host: DesktopHost): TelemetryRuntimeConfig {
  const { env } = process;
  const { appVersion, isPackaged } = host;
  return {
    enabled: parseBooleanSetting(
      env['TELEMETRY_ENABLED'] || env['VITE_TELEMETRY_ENABLED'],
      isPackaged && env['NODE_ENV'] !== 'test',
    ),
    errorEndpoint:
      env['TELEMETRY_ERROR_ENDPOINT'] ||
      env['VITE_TELEMETRY_ERROR_ENDPOINT'] ||
      readShippedConfig('firebase-config.json').telemetryErrorEndpoint ||
      '',
    appVersion,
    platform: process.platform,
    buildChannel: readUpdateChannel(),
    environment: isPackaged ? 'production' : 'development',
    isPackaged,
  };
}
