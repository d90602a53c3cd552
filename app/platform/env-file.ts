/** Reads and writes the lines of `.env` files: KEY=value, with comments and blank lines. */
import path from 'node:path';
import { errorMessage } from '../shared/errors';
import { findAppRoot } from './app-root';
import { readFileBytesSync } from './files';
import { createLogger } from './logger';

const logger = createLogger('Settings');

const escapes: Record<string, string> = { '\\n': '\n', '\\\\': '\\', '\\"': '"' };

/** Escapes count in quotes only: without them, `C:\\new` is a Windows path. */
function parseValue(text: string): string {
  if (!/^(["'])(?:.*\1)?$/s.test(text)) return text;
  return text.slice(1, -1).replace(/\\[n\\"]/g, (escape) => escapes[escape] ?? escape);
}

/** The last line of a key wins. A `#` begins a comment only at the start of a line. */
export function parseEnvText(text: string): Record<string, string> {
  const values = new Map<string, string>();
  for (const line of text.split('\n').map((part) => part.trim())) {
    const cut = line.indexOf('=');
    if (cut < 1 || line.startsWith('#')) continue;
    values.set(line.slice(0, cut).trim(), parseValue(line.slice(cut + 1).trim()));
  }
  return Object.fromEntries(values);
}

/**
 * Returns the text of such a file, or null when it is missing. PowerShell's `>` writes UTF-16, which
 * is detected by its byte-order mark.
 */
export function readEnvText(file: string): string | null {
  const bytes = readFileBytesSync(file);
  if (!bytes) return null;
  const encoding = bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'utf-8';
  return new TextDecoder(encoding).decode(bytes);
}

/** Returns the file's variables: none if it is missing, or unreadable (which logs a warning). */
export function readEnvFile(file: string): Record<string, string> {
  try {
    return parseEnvText(readEnvText(file) ?? '');
  } catch (error) {
    logger.warn(`Could not read ${file}:`, errorMessage(error, 'unknown reason'));
    return {};
  }
}

/**
 * Returns the `.env` of a checkout; packaged apps have none. The demo and the tests use another
 * file, so that they never see the developer's keys.
 */
export function findProjectEnvFile(): string {
  return process.env['QELT_ENV_FILE'] || path.join(findAppRoot(), '.env');
}

export function formatEnvValue(value: string): string {
  if (/^[\w./:@-]*$/.test(value)) return value;
  const escaped = value.replace(/[\\"]/g, '\\$&').replaceAll('\n', '\\n');
  return `"${escaped}"`;
}

/** Copies a file's values into the variables that are unset or empty. */
export function fillUnsetVariables(
  env: NodeJS.ProcessEnv,
  values: Readonly<Record<string, string>>,
): void {
  for (const [name, value] of Object.entries(values)) {
    if (!env[name]) env[name] = value;
  }
}
