/** The settings of this process. Their places are fixed when it starts. */
import path from 'node:path';
import { resolveSettingsFile } from './app-settings-location';
import { createAppSettings } from './app-settings-store';
import { findAppRoot } from './platform/app-root';
import { createKeychainSecretStore } from './platform/secret-store';

export const {
  readSavedSettings,
  readProjectEnvSettings,
  writeSavedSettings,
  applySavedSettingsToEnv,
  getSettingsPayload,
} = createAppSettings({
  settingsFile: resolveSettingsFile(),
  projectEnvFile: process.env['QELT_ENV_FILE'] || path.join(findAppRoot(), '.env'),
  // The demo has entries of its own, so that it never meets the user's keys.
  secretStore: createKeychainSecretStore(process.env['NIMBREL_CREDENTIAL_SERVICE'] || 'Nimbrel'),
});
