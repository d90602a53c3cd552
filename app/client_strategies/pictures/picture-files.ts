/** Where strategies' pictures lie, and under which names the page finds them. */
import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { createLogger } from '../../platform/logger';
import { resolveRuntimeDataPath } from '../../python-runtime';
import type { ClientStrategyDocument, StrategyInfographic } from '../../shared/client-strategies';
import { errorMessage } from '../../shared/errors';
import { readText } from '../../shared/value-readers';

const logger = createLogger('StrategyInfographic');

export const PICTURE_FOLDER = resolveRuntimeDataPath('public', 'src', 'images', 'generated');
const PICTURE_URL = '/src/images/generated';
const LONGEST_SLUG = 80;

export function isPictureName(name: string): boolean {
  return /^[a-z\d][\w.-]*\.(png|jpe?g|webp)$/i.test(name);
}

export function publicPathOf(filename: string): string {
  return `${PICTURE_URL}/${encodeURIComponent(filename)}`;
}

/** A name made of small letters, digits and hyphens, for files. */
export function slugify(text: string): string {
  const slug = text
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, LONGEST_SLUG);
  return slug || 'strategy';
}

function lastSegmentOf(address: unknown): string {
  const [withoutQuery = ''] = readText(address).split('?');
  try {
    return decodeURIComponent(withoutQuery.split('/').at(-1) ?? '');
  } catch {
    return '';
  }
}

/**
 * The picture's file, by whichever of its fields tells it. Never a file outside the folder, however
 * the strategy's document came to name it.
 */
export function findPictureFile(picture: Partial<StrategyInfographic>): string | undefined {
  const { imagePath, filename, publicPath, imageUrl } = picture;
  const names = [readText(filename), lastSegmentOf(publicPath), lastSegmentOf(imageUrl)];
  return [readText(imagePath), ...names.map((name) => path.join(PICTURE_FOLDER, name))]
    .map((candidate) => path.resolve(candidate))
    .find(
      (file) => file.startsWith(PICTURE_FOLDER + path.sep) && isPictureName(path.basename(file)),
    );
}

/** Answers whether there was a file to delete. */
export async function deletePicture({ id, infographic }: ClientStrategyDocument): Promise<boolean> {
  const file = infographic && findPictureFile(infographic);
  if (!file) return false;
  try {
    await rm(file);
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    if (!isMissing) {
      logger.error('Failed to delete generated image:', errorMessage(error, file));
    }
    return false;
  }
  logger.info('Deleted generated image', id, file);
  return true;
}

/** The newest picture that was written since then, under a name that isn't taken. */
export async function findNewPicture(
  sinceMs: number,
  isTaken: (file: string) => boolean,
): Promise<string | undefined> {
  const names = (await readdir(PICTURE_FOLDER)).filter(isPictureName);
  const pictures = await Promise.all(
    names.map(async (name) => {
      const file = path.join(PICTURE_FOLDER, name);
      return { file, changedAt: (await stat(file)).mtimeMs };
    }),
  );
  return pictures
    .filter(({ file, changedAt }) => changedAt >= sinceMs && !isTaken(file))
    .sort((first, second) => second.changedAt - first.changedAt)[0]?.file;
}
