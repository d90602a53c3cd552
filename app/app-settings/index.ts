import { findProjectEnvFile } from '../platform/env-file';
import { createKeychainSecretStore } from '../platform/secret-store';
import { resolveSettingsFile } from './location';
import { createAppSettings, type AppSettings } from './store';

export { SECRET_SETTING_KEYS, SETTING_KEYS } from './schema';
export type { AppSettings } from './store';

let settings: AppSettings | undefined;

/** The settings of this process. Where they lie is fixed at the first call. */
export function openAppSettings(): AppSettings {
  settings ??= createAppSettings({
    settingsFile: resolveSettingsFile(),
    projectEnvFile: findProjectEnvFile(),
    // The demo has entries of its own, so that it never meets the user's keys.
    secretStore: createKeychainSecretStore(process.env['NIMBREL_CREDENTIAL_SERVICE'] || 'Nimbrel'),
  });
  return settings;
}
