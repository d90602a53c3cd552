import * as z from 'zod';
import { readTextFileSync } from '../platform/files';
import type { Logger } from '../platform/logger';
import { errorMessage } from '../shared/errors';

const text = z.string().optional().catch(undefined);

const firebaseConfigSchema = z.object({
  projectId: text,
  /** The spelling in the files that Google generates. */
  project_id: text,
  telemetryErrorEndpoint: text,
  googleOAuthClientSecret: text,
});

/** The contents of `firebase-config.json`, which is part of a configured build. */
export type FirebaseConfig = z.output<typeof firebaseConfigSchema>;

/**
 * Returns the first valid candidate, or an empty object. Unusable files are logged only if a logger
 * is given, because several callers read the same files.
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
