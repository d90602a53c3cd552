/** The settings of this process. Their places are fixed when it starts. */
import { resolveSettingsFile } from './app-settings-location';
import { createAppSettings } from './app-settings-store';
import { findProjectEnvFile } from './env-file';
import { createKeychainSecretStore } from './platform/secret-store';

export const {
  readSavedSettings,
  readProjectEnvSettings,
  writeSavedSettings,
  applySavedSettingsToEnv,
  getSettingsPayload,
} = createAppSettings({
  settingsFile: resolveSettingsFile(),
  projectEnvFile: findProjectEnvFile(),
  // The demo has entries of its own, so that it never meets the user's keys.
  secretStore: createKeychainSecretStore(process.env['NIMBREL_CREDENTIAL_SERVICE'] || 'Nimbrel'),
});
