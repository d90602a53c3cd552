/**
 * Prompt templates of the AI features. Users may edit the files; changes apply to the next request.
 */
import path from 'node:path';
import { readTextFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { APP_FILES_ROOT } from '../python-runtime';
import { errorMessage } from '../shared/errors';

const logger = createLogger('AITradeAssistant');

/** Returns the path from the setting, else that of the template shipped with the app. */
export function resolvePromptFile(setting: string | undefined, shippedFile: string): string {
  return path.resolve(APP_FILES_ROOT, setting || path.join('prompts', shippedFile));
}

/** Returns the file's text, or the fallback if the file is missing, empty or unreadable. */
export function readPromptTemplate(file: string, fallback: string): string {
  try {
    const text = readTextFileSync(file);
    if (text === null) {
      logger.warn(`Prompt file not found at ${file}. Using fallback prompt.`);
      return fallback;
    }
    if (text.trim()) return text.trim();
    logger.warn(`Prompt file is empty at ${file}. Using fallback prompt.`);
  } catch (error) {
    const reason = errorMessage(error, file);
    logger.warn('Failed to read prompt file. Using fallback prompt.', reason);
  }
  return fallback;
}

/**
 * Replaces all placeholders, one pair after the other. A value whose placeholder is missing from
 * the template is appended, so that an edited prompt loses no data.
 */
export function renderPrompt(
  template: string,
  values: readonly (readonly [placeholder: string, value: string])[],
): string {
  return values.reduce(
    (text, [placeholder, value]) =>
      text.includes(placeholder)
        ? text.replaceAll(placeholder, () => value)
        : `${text.trim()}\n\n${placeholder}:\n${value}`,
    template,
  );
}
