/** Where the app's own files lie, and where it writes. */
import path from 'node:path';
import { findAppRoot } from '../platform/app-root';
import { getUserConfigFolder, pathsOf, thisMachine, type Machine } from '../platform/search-path';

const APP_ARCHIVE_NAME = 'app.asar';

/** The folders of an app that lies in `appRoot`. */
export function resolveRuntimeFolders(appRoot: string, machine: Machine = thisMachine) {
  const { env } = machine;
  const paths = pathsOf(machine);
  const isPackaged = paths.basename(appRoot) === APP_ARCHIVE_NAME;
  const userDataRoot = env['QELT_USER_DATA_DIR'] || getUserConfigFolder('Nimbrel', machine);
  const dataRoot = env['QELT_DATA_ROOT'] || (isPackaged ? userDataRoot : appRoot);
  return {
    /** Scripts and data that other programs read can't lie inside the archive. */
    filesRoot: isPackaged ? `${appRoot}.unpacked` : appRoot,
    // Children have working folders of their own, so a relative folder would mean another one there.
    userDataRoot: paths.resolve(userDataRoot),
    dataRoot: paths.resolve(dataRoot),
  };
}

export const APP_ROOT = findAppRoot();
const folders = resolveRuntimeFolders(APP_ROOT);

/** The read-only files that ship with the app: helper scripts, prompts, configuration. */
export const APP_FILES_ROOT = folders.filesRoot;
export const APP_USER_DATA_ROOT = folders.userDataRoot;
/** Everything that the app writes while it runs. */
export const APP_DATA_ROOT = folders.dataRoot;

export function resolveRuntimeDataPath(...segments: string[]): string {
  return path.join(APP_DATA_ROOT, ...segments);
}

/** A file that a setting may move: a relative value lies in the data folder, an absolute one stays. */
export function resolveConfiguredDataPath(
  configured: string | undefined,
  fallback: string,
): string {
  return path.resolve(APP_DATA_ROOT, configured?.trim() || fallback);
}
