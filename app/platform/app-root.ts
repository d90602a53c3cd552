import path from 'node:path';

/** Compiled files are in `dist` and this source file in `platform`; both are in the app folder. */
const ownFolders = ['dist', 'platform'];

/**
 * Returns the folder of the server, its helpers and the page build: `app/` in a checkout, the app
 * archive when packaged.
 */
export function findAppRoot(startFolder: string = import.meta.dirname): string {
  let folder = startFolder;
  while (!ownFolders.includes(path.basename(folder))) {
    const parent = path.dirname(folder);
    if (parent === folder) throw new Error(`No app folder lies above ${startFolder}.`);
    folder = parent;
  }
  return path.dirname(folder);
}
