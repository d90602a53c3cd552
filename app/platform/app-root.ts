import path from 'node:path';

/**
 * The app folder: `app/` in a checkout, the app archive in a package. This file runs from
 * `platform/` as source and from `dist/` or a folder below it when bundled.
 */
export function findAppRoot(file: string = import.meta.filename): string {
  let folder = path.dirname(file);
  while (!['dist', 'platform'].includes(path.basename(folder))) {
    const parent = path.dirname(folder);
    if (parent === folder) throw new Error(`No app folder above ${file}.`);
    folder = parent;
  }
  return path.dirname(folder);
}
