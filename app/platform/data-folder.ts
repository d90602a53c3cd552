/**
 * Tells a data folder that has vanished, as with an unmounted drive, from one without files. It must
 * neither count as empty nor be created again in its place.
 */
import { existsSync, statSync } from 'node:fs';
import path from 'node:path';
import { AppError } from '../shared/errors';

interface DataFolder {
  /** A file that the running server keeps there. */
  marker: string;
  identity: string | null;
}

const watched = new Map<string, DataFolder>();

function identify(folder: string): string | null {
  const found = statSync(folder, { throwIfNoEntry: false });
  return found ? `${found.dev} ${found.ino}` : null;
}

/** From now on, the folder must be there. */
export function watchDataFolder(folder: string, marker: string): void {
  watched.set(folder, { marker, identity: identify(folder) });
}

/** Throws if the file belongs to a watched folder that has vanished. */
export function assertDataFolder(file: string): void {
  for (const [folder, { marker, identity }] of watched) {
    if (!path.resolve(file).startsWith(folder + path.sep)) continue;
    // A drive that is mounted again has another identity, and a full one may lack the marker.
    if (existsSync(marker) || identify(folder) === identity) continue;
    throw new AppError(`The data folder ${folder} is missing. Is its drive connected?`, {
      httpStatus: 503,
    });
  }
}
