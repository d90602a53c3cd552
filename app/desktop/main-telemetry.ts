import { createLogger } from '../platform/logger';
import type { TelemetryRuntimeConfig } from '../shared/desktop-bridge';
import { errorMessage } from '../shared/errors';
import { readTelemetryConfig } from '../telemetry';
import type { DesktopHost } from './hosts/host';
import type { MainWindow } from './main-window';
import { readShippedConfig } from './shipped-config';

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
export function readDesktopTelemetryConfig(host: DesktopHost): TelemetryRuntimeConfig {
  const { appVersion, isPackaged } = host;
  return readTelemetryConfig({
    appVersion,
    errorEndpoint: readShippedConfig('firebase-config.json').telemetryErrorEndpoint,
    isEnabled: isPackaged && process.env['NODE_ENV'] !== 'test',
    environment: isPackaged ? 'production' : 'development',
    isPackaged,
  });
}
