/*
 * Gathers the build and platform facts that go with the support profile, read afresh on each call,
 * with `unknown` in place of a missing version or platform.
 */
import { buildSettings } from '../build-settings';

export interface AppDiagnostics {
  appVersion: string;
  buildChannel: string;
  /** `production` in a release build. */
  environment: string;
  platform: string;
}

export function collectAppDiagnostics(): AppDiagnostics {
  return {
    appVersion: buildSettings.appVersion?.slice(0, 80) || 'unknown',
    buildChannel: buildSettings.buildChannel,
    environment: buildSettings.mode,
    platform: navigator.platform || 'unknown',
  };
}
