/**
 * Parses and validates the fields that all requests about a symbol share. Strings are trimmed, and
 * values of another type count as missing.
 */
import { InvalidInputError } from '../shared/errors';
import { isShareTicker } from '../shared/symbols';
import { isRecord } from '../shared/value-readers';

export type RequestFields = Record<string, unknown>;

export function readTextField(fields: RequestFields, name: string): string {
  const value = fields[name];
  return typeof value === 'string' ? value.trim() : '';
}

export function readSymbol(fields: RequestFields): string {
  const symbol = readTextField(fields, 'symbol').toUpperCase();
  if (!symbol) throw new InvalidInputError('symbol is required');
  if (isShareTicker(symbol)) return symbol;
  throw new InvalidInputError('symbol must be a valid ticker-like string');
}

/** The market data that the caller sends. */
export function readContext({ context }: RequestFields): Record<string, unknown> {
  if (isRecord(context)) return context;
  throw new InvalidInputError('context object is required');
}

/** Returns the matching choice, case-insensitive. */
export function readChoice<Choice extends string>(
  fields: RequestFields,
  name: string,
  choices: readonly Choice[],
  fallback: Choice,
): Choice {
  const text = readTextField(fields, name).toLowerCase() || fallback;
  const choice = choices.find((candidate) => candidate === text);
  if (choice) return choice;
  const names = choices.map((candidate) => `"${candidate}"`).join(' or ');
  throw new InvalidInputError(`${name} must be ${names}`);
}

/** What the user wants the answer to focus on. */
export function readCustomText(fields: RequestFields, maxLength: number): string {
  const text = readTextField(fields, 'customText');
  if (text.length <= maxLength) return text;
  throw new InvalidInputError(`customText must be <= ${maxLength} characters`);
}
