/** Folders of the app's own files and of its data. */
import path from 'node:path';
import { findAppRoot } from '../platform/app-root';
import { getUserConfigFolder, pathsOf, thisMachine, type Machine } from '../platform/search-path';

const APP_ARCHIVE_NAME = 'app.asar';

/** The folders of an app installed in `appRoot`. */
export function resolveRuntimeFolders(appRoot: string, machine: Machine = thisMachine) {
  const { env } = machine;
  const paths = pathsOf(machine);
  const isPackaged = paths.basename(appRoot) === APP_ARCHIVE_NAME;
  const userDataRoot = env['QELT_USER_DATA_DIR'] || getUserConfigFolder('Nimbrel', machine);
  const dataRoot = env['QELT_DATA_ROOT'] || (isPackaged ? userDataRoot : appRoot);
  return {
    /** Other programs can't read scripts and data inside the archive. */
    filesRoot: isPackaged ? `${appRoot}.unpacked` : appRoot,
    // Children have their own working directories, where a relative path would mean another folder.
    userDataRoot: paths.resolve(userDataRoot),
    dataRoot: paths.resolve(dataRoot),
  };
}

export const APP_ROOT = findAppRoot();
const folders = resolveRuntimeFolders(APP_ROOT);

/** Read-only files that ship with the app: helper scripts, prompts, configuration. */
export const APP_FILES_ROOT = folders.filesRoot;
export const APP_USER_DATA_ROOT = folders.userDataRoot;
/** All files that the app writes. */
export const APP_DATA_ROOT = folders.dataRoot;

export function resolveRuntimeDataPath(...segments: string[]): string {
  return path.join(APP_DATA_ROOT, ...segments);
}

/** A path that a setting may override: relative ones are resolved against the data folder. */
export function resolveConfiguredDataPath(
  configured: string | undefined,
  fallback: string,
): string {
  return path.resolve(APP_DATA_ROOT, configured?.trim() || fallback);
}
