/** Temporarily stores uploaded portfolio screenshots on disk, where an agent can open them. */
import { randomInt } from 'node:crypto';
import { chmodSync, existsSync, lstatSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { createLogger } from '../../platform/logger';
import { errorMessage, InvalidInputError } from '../../shared/errors';
import { detectImageType } from '../../shared/image-type';
import { readCopilotConfig, WATCHLIST_COPILOT_IMPORT_IMAGE_DIR } from '../config';

const logger = createLogger('WatchlistCopilot');

const extensions = new Map<string, string>([
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/webp', 'webp'],
]);

export const IMPORT_IMAGE_TYPES = [...extensions.keys()];

export type ImportImageStore = ReturnType<typeof createImportImageStore>;

/** The folder has a predictable path in a shared one, so another user may have created it first. */
function ensurePrivateFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const stats = lstatSync(folder);
  const isOurs = !process.getuid || stats.uid === process.getuid();
  if (!stats.isDirectory() || !isOurs) {
    throw new Error(`Can't store the screenshot: ${folder} is a link or belongs to another user.`);
  }
  chmodSync(folder, 0o700);
}

export function createImportImageStore({
  folder = WATCHLIST_COPILOT_IMPORT_IMAGE_DIR,
  now = Date.now,
} = {}) {
  const images = new Map<string, { filePath: string; createdAt: number }>();

  function sweep(): void {
    const { imageTtlMs } = readCopilotConfig();
    for (const [id, { filePath, createdAt }] of images) {
      if (now() - createdAt <= imageTtlMs) continue;
      images.delete(id);
      try {
        rmSync(filePath, { force: true });
      } catch (error) {
        logger.warn('Failed to delete an expired screenshot:', errorMessage(error, filePath));
      }
    }
  }

  return {
    /** Returns the id of the new image. */
    save(bytes: Uint8Array): string {
      sweep();
      const extension = extensions.get(detectImageType(bytes) ?? '');
      if (!extension)
        throw new InvalidInputError('Unsupported image type. Use PNG, JPEG, or WebP.');
      ensurePrivateFolder(folder);
      const random = randomInt(36 ** 8).toString(36);
      const id = `img_${now()}_${random.padStart(8, '0')}`;
      const filePath = path.join(folder, `${id}.${extension}`);
      writeFileSync(filePath, bytes, { flag: 'wx', mode: 0o600 });
      images.set(id, { filePath, createdAt: now() });
      return id;
    },

    /**
     * Returns the path of the image. Null if the id is unknown or expired, or the file is missing.
     */
    resolve(imageId: string): string | null {
      sweep();
      const filePath = images.get(imageId.trim())?.filePath;
      return filePath && existsSync(filePath) ? filePath : null;
    },
  };
}
