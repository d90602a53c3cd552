import { toFiniteNumberOrNull } from '../shared/value-readers';

/**
 * Characters of a prompt that Gemini's tool gets as an argument; a longer one goes through a file.
 * Windows allows some 32,000 for a whole command line.
 */
export function readDirectPromptLimit(): number {
  const limit = toFiniteNumberOrNull(process.env['QELT_GEMINI_DIRECT_PROMPT_MAX_CHARS']) ?? 0;
  if (limit > 0) return limit;
  return process.platform === 'win32' ? 6_000 : 16_000;
}
