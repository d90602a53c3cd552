import path from 'node:path';
import { readTextFileSync } from '../platform/files';
import type { TelemetryRuntimeConfig } from '../shared/desktop-bridge';
import { parseBooleanSetting } from '../shared/value-readers';

/** The version in the app's manifest, which lies beside the app folder or, when packaged, in it. */
export function readAppVersion(appRoot: string): string | null {
  for (const folder of [appRoot, path.dirname(appRoot)]) {
    const text = readTextFileSync(path.join(folder, 'package.json'));
    const manifest = text === null ? {} : (JSON.parse(text) as { version?: string });
    if (manifest.version) return manifest.version;
  }
  return null;
}

export interface TelemetryDefaults {
  appVersion: string | null;
  /** Of the Firebase project; the settings come before it. */
  errorEndpoint: string | undefined;
}

/** Ask for it at each use: the user can switch reports off at any time. */
export function readTelemetryConfig({
  appVersion,
  errorEndpoint,
}: TelemetryDefaults): TelemetryRuntimeConfig {
  const { env } = process;
  return {
    enabled: parseBooleanSetting(
      env['TELEMETRY_ENABLED'] || env['VITE_TELEMETRY_ENABLED'],
      env['NODE_ENV'] === 'production',
    ),
    errorEndpoint:
      env['TELEMETRY_ERROR_ENDPOINT'] ||
      env['VITE_TELEMETRY_ERROR_ENDPOINT'] ||
      errorEndpoint ||
      '',
    appVersion,
    platform: process.platform,
    buildChannel: env['NIMBREL_UPDATE_CHANNEL'] || 'beta',
    environment: env['NODE_ENV'] || 'development',
    // The desktop process names the folder; as a plain runtime the shell is no app of its own.
    isPackaged: Boolean(env['QELT_USER_DATA_DIR']) && env['ELECTRON_RUN_AS_NODE'] !== '1',
  };
}
