import { readTextFileSync } from '../../platform/files';
import type { Logger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { Language } from '../types';

export const languageNames: Record<Language, string> = { en: 'English', he: 'Hebrew' };

/** Returns the user's own template, or null. None ships, so a missing file is worth no warning. */
export function readCustomTemplate(file: string, logger: Logger): string | null {
  try {
    const text = readTextFileSync(file);
    return text?.trim() ? text : null;
  } catch (error) {
    logger.warn('Failed to read prompt file:', errorMessage(error, file));
    return null;
  }
}
