/** Finds, lists and deletes the image files of infographics. */
import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { createLogger } from '../../platform/logger';
import { resolveRuntimeDataPath } from '../../python-runtime';
import type { ClientStrategyDocument, StrategyInfographic } from '../../shared/client-strategies';
import { errorMessage } from '../../shared/errors';
import { toStrategySlug } from '../../shared/strategy-slug';
import { readText } from '../../shared/value-readers';

const logger = createLogger('StrategyInfographic');

export const GENERATED_INFOGRAPHIC_DIR = resolveRuntimeDataPath(
  'public',
  'src',
  'images',
  'generated',
);
const GENERATED_INFOGRAPHIC_URL_BASE = '/src/images/generated';
const MAX_SLUG = 80;

export function isInfographicName(name: string): boolean {
  return /^[a-z\d][\w.-]*\.(png|jpe?g|webp)$/i.test(name);
}

export function publicPathOf(filename: string): string {
  return `${GENERATED_INFOGRAPHIC_URL_BASE}/${encodeURIComponent(filename)}`;
}

export const slugifyStrategyName = (text: string) => toStrategySlug(text, MAX_SLUG) || 'strategy';

function lastSegmentOf(address: unknown): string {
  const [withoutQuery = ''] = readText(address).split('?');
  try {
    return decodeURIComponent(withoutQuery.split('/').at(-1) ?? '');
  } catch {
    return '';
  }
}

/**
 * Returns the infographic's file, from the first of its fields that names a valid one. Never
 * returns a file outside the folder, whatever the strategy's document contains.
 */
export function findInfographicFile(infographic: Partial<StrategyInfographic>): string | undefined {
  const { imagePath, filename, publicPath, imageUrl } = infographic;
  const names = [readText(filename), lastSegmentOf(publicPath), lastSegmentOf(imageUrl)];
  return [readText(imagePath), ...names.map((name) => path.join(GENERATED_INFOGRAPHIC_DIR, name))]
    .map((candidate) => path.resolve(candidate))
    .find(
      (file) =>
        file.startsWith(GENERATED_INFOGRAPHIC_DIR + path.sep) &&
        isInfographicName(path.basename(file)),
    );
}

/** Returns whether a file was deleted. */
export async function deleteInfographic({
  id,
  infographic,
}: ClientStrategyDocument): Promise<boolean> {
  const file = infographic && findInfographicFile(infographic);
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

/** Returns the newest infographic written since `sinceMs`, except those that are taken. */
export async function findNewInfographic(
  sinceMs: number,
  isTaken: (file: string) => boolean,
): Promise<string | undefined> {
  const names = (await readdir(GENERATED_INFOGRAPHIC_DIR)).filter(isInfographicName);
  const infographics = await Promise.all(
    names.map(async (name) => {
      const file = path.join(GENERATED_INFOGRAPHIC_DIR, name);
      return { file, changedAt: (await stat(file)).mtimeMs };
    }),
  );
  return infographics
    .filter(({ file, changedAt }) => changedAt >= sinceMs && !isTaken(file))
    .sort((first, second) => second.changedAt - first.changedAt)[0]?.file;
}
