import path from 'node:path';
import { readFirebaseConfig, type FirebaseConfig } from '../auth';
import { APP_ROOT } from '../python-runtime';

const read = new Map<string, FirebaseConfig>();

/**
 * What a configured build carries, read once. `desktop-config.json` keeps the secret of the desktop
 * sign-in apart from the Firebase file, and has its form. A missing file counts as an empty one.
 */
export function readShippedConfig(
  name: 'firebase-config.json' | 'desktop-config.json',
): FirebaseConfig {
  const config = read.get(name) ?? readFirebaseConfig([path.join(APP_ROOT, name)]);
  read.set(name, config);
  return config;
}
