import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { replaceFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { getUserConfigFolder, thisMachine, type Machine } from '../platform/search-path';
import { errorMessage } from '../shared/errors';

const logger = createLogger('Settings');

const SETTINGS_FILE_NAME = 'settings.env';

/**
 * Returns the path of the settings file, which may not exist yet. The file of the app's former name
 * is copied once; if that fails, it stays in use.
 */
export function resolveDefaultSettingsFile(machine: Machine = thisMachine): string {
  const { QELT_SETTINGS_FILE: chosenFile, QELT_SETTINGS_DIR: chosenFolder } = machine.env;
  if (chosenFile) return path.resolve(chosenFile);
  if (chosenFolder) return path.resolve(chosenFolder, SETTINGS_FILE_NAME);

  const file = path.join(getUserConfigFolder('Nimbrel', machine), SETTINGS_FILE_NAME);
  const earlierFile = path.join(getUserConfigFolder('Qelt Moor', machine), SETTINGS_FILE_NAME);
  if (existsSync(file) || !existsSync(earlierFile)) return file;
  try {
    replaceFileSync(file, readFileSync(earlierFile), { mode: 0o600 });
    return file;
  } catch (error) {
    const reason = errorMessage(error, 'unknown reason');
    logger.warn(`Could not migrate ${earlierFile} to ${file}:`, reason);
    return earlierFile;
  }
}
