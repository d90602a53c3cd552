import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createLogger } from '../platform/logger';
import { errorMessage } from '../shared/errors';

const logger = createLogger('AIService');

/** Creates a temporary folder that only this user can read, and deletes it after `use`. */
export async function withTemporaryFolder<Result>(
  prefix: string,
  use: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(path.join(tmpdir(), prefix));
  try {
    return await use(folder);
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch((error: unknown) =>
      logger.warn('Failed to clean AI temp files:', errorMessage(error, folder)),
    );
  }
}
