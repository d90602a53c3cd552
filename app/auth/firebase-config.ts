import * as z from 'zod';
import { readTextFileSync } from '../platform/files';
import type { Logger } from '../platform/logger';
import { errorMessage } from '../shared/errors';

const text = z.string().optional().catch(undefined);

const firebaseConfigSchema = z.object({
  projectId: text,
  /** The name that Google's own files use. */
  project_id: text,
  telemetryErrorEndpoint: text,
  googleOAuthClientSecret: text,
});

/** `firebase-config.json`, which ships with a configured build. */
export type FirebaseConfig = z.output<typeof firebaseConfigSchema>;

/**
 * The first candidate that can be read, or an empty record. Each reader has candidates of its own;
 * only one that gives a logger hears of unusable files.
 */
export function readFirebaseConfig(candidates: readonly string[], logger?: Logger): FirebaseConfig {
  for (const file of candidates) {
    try {
      const content = readTextFileSync(file);
      if (content !== null) return firebaseConfigSchema.parse(JSON.parse(content));
    } catch (error) {
      const reason = error instanceof z.ZodError ? z.prettifyError(error) : errorMessage(error, '');
      logger?.warn(`Could not read Firebase config from ${file}:`, reason);
    }
  }
  return {};
}
