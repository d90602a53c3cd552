/**
 * The prompts of the AI features. Each is a file that the user may rewrite; the next request already
 * follows it.
 */
import path from 'node:path';
import { readTextFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { APP_FILES_ROOT } from '../python-runtime';
import { errorMessage } from '../shared/errors';

const logger = createLogger('AITradeAssistant');

/** Where a prompt lies: the file that a setting names, else the one that ships with the app. */
export function resolvePromptFile(setting: string | undefined, shippedFile: string): string {
  return path.resolve(APP_FILES_ROOT, setting || path.join('prompts', shippedFile));
}

/** The text of the file, or the fallback when there is nothing to read. */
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
 * Puts each value in all places of its placeholder, one pair after the other. A value whose
 * placeholder the template lacks stands at the end, so that a rewritten prompt loses nothing.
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
