import { readText } from '../shared/value-readers';

export function normalizeEmail(address: string | null): string {
  return (address ?? '').trim().toLowerCase();
}

function keepAddresses(texts: string[]): string[] {
  return texts.map(normalizeEmail).filter((address) => address.includes('@'));
}

/** Splits a list separated by whitespace, commas or semicolons. */
export function parseEmailList(text: string): string[] {
  return keepAddresses(text.split(/[\s,;]+/));
}

/** Returns the addresses of an allow-list document: an array, or an object with `allowedEmails`. */
export function extractEmails(document: unknown): string[] {
  const list =
    typeof document === 'object' && document !== null && 'allowedEmails' in document
      ? document.allowedEmails
      : document;
  return Array.isArray(list) ? keepAddresses(list.map(readText)) : [];
}
