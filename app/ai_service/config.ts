import { isPositive, readEnvNumber } from '../platform/environment';

/**
 * Characters of a prompt that Gemini's tool gets as an argument; a longer one goes through a file.
 * Windows allows some 32,000 for a whole command line.
 */
export function readDirectPromptLimit(): number {
  const fallback = process.platform === 'win32' ? 6_000 : 16_000;
  return readEnvNumber(process.env['QELT_GEMINI_DIRECT_PROMPT_MAX_CHARS'], fallback, isPositive);
}
