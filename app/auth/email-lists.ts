import { readText } from '../shared/value-readers';

export function normalizeEmail(address: string | null): string {
  return (address ?? '').trim().toLowerCase();
}

function keepAddresses(texts: string[]): string[] {
  return texts.map(normalizeEmail).filter((address) => address.includes('@'));
}

/** Addresses with blanks, commas or semicolons between them. */
export function parseEmailList(text: string): string[] {
  return keepAddresses(text.split(/[\s,;]+/));
}

/** The addresses of an allow-list document: a list, or a record with the list `allowedEmails`. */
export function extractEmails(document: unknown): string[] {
  const list =
    typeof document === 'object' && document !== null && 'allowedEmails' in document
      ? document.allowedEmails
      : document;
  return Array.isArray(list) ? keepAddresses(list.map(readText)) : [];
}
