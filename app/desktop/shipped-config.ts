import path from 'node:path';
import { readFirebaseConfig, type FirebaseConfig } from '../auth';
import { APP_ROOT } from '../python-runtime';

const read = new Map<string, FirebaseConfig>();

/**
 * Settings built into the package, read once. `desktop-config.json` keeps the OAuth client secret
 * apart from the Firebase file and has the same format. A missing file counts as empty.
 */
export function readShippedConfig(
  name: 'firebase-config.json' | 'desktop-config.json',
): FirebaseConfig {
  const config = read.get(name) ?? readFirebaseConfig([path.join(APP_ROOT, name)]);
  read.set(name, config);
  return config;
}
