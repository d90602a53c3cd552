import { isPositive, readEnvNumber } from '../platform/environment';

/**
 * Max characters of a prompt passed to Gemini's tool as an argument; a longer one is passed as a
 * file. Windows limits a whole command line to some 32,000.
 */
export function readDirectPromptLimit(): number {
  const fallback = process.platform === 'win32' ? 6_000 : 16_000;
  return readEnvNumber(process.env['QELT_GEMINI_DIRECT_PROMPT_MAX_CHARS'], fallback, isPositive);
}
