import { findProjectEnvFile } from '../platform/env-file';
import { createKeychainSecretStore } from '../platform/secret-store';
import { resolveDefaultSettingsFile } from './location';
import { createAppSettings, type AppSettings } from './store';

export { SECRET_SETTING_KEYS, SETTING_KEYS } from './schema';
export type { AppSettings } from './store';

let settings: AppSettings | undefined;

/** The settings of this process. The location of the file is resolved at the first call. */
export function openAppSettings(): AppSettings {
  settings ??= createAppSettings({
    settingsFile: resolveDefaultSettingsFile(),
    projectEnvFile: findProjectEnvFile(),
    // The demo uses its own keychain entries, so that it never touches the user's keys.
    secretStore: createKeychainSecretStore(process.env['NIMBREL_CREDENTIAL_SERVICE'] || 'Nimbrel'),
  });
  return settings;
}
