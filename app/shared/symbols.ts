import { readText } from './value-readers';

/**
 * Futures (CL=F), currencies and indices (^VIX) have no charts or orders here. Without these
 * characters they would be the tickers of other companies.
 */
export const isUnsupportedSymbol = (text: string): boolean => /[=^\p{Cc}]/u.test(text);

/**
 * Converts to upper case and removes characters that can't be part of a ticker. Returns an empty
 * string for an unsupported symbol.
 */
export function normalizeSymbol(value: unknown): string {
  const text = readText(value).trim().toUpperCase();
  return isUnsupportedSymbol(text) ? '' : text.replace(/[^A-Z0-9._-]/g, '');
}

/** Accepts a typed BTC/USD or BRK/B, as some brokers write them. Without the slash they would be other tickers. */
export const replaceSlash = (text: string): string =>
  text.replace(/(?<![\w.-])(\w+)\/(?=\w)/g, '$1-');

/** Trims, upper-cases and deduplicates, keeping the order. A non-array counts as empty. */
export function normalizeSymbolList(symbols: unknown): string[] {
  if (!Array.isArray(symbols)) return [];
  const normalized = symbols.map((symbol) => readText(symbol).trim().toUpperCase());
  return [...new Set(normalized)].filter(Boolean);
}

/** Crypto pairs such as BTC-USD trade around the clock. */
export function isCryptoPair(symbol: string): boolean {
  return /^[A-Z0-9]+-(USD|USDT|USDC|BTC|ETH|EUR|GBP|JPY)$/i.test(symbol.trim());
}

/** Letters with dots or hyphens between them, so the symbol is safe as a file name. */
export function isShareTicker(symbol: string): boolean {
  return /^(?=.*[A-Z])[A-Z.-]{1,15}$/.test(symbol);
}

/**
 * The key under which to compare or index a symbol: trimmed, upper case, and a share class (one
 * letter after a dot or hyphen) spelled with the dot. Yahoo writes BRK-B, brokers BRK.B.
 */
export function canonicalSymbol(symbol: string): string {
  return symbol
    .trim()
    .toUpperCase()
    .replace(/^([A-Z0-9]+)-([A-Z])$/, '$1.$2');
}

/** Whether two symbols are the same security, regardless of the spelling of its share class. */
export function isSameSymbol(first: string, second: string): boolean {
  return canonicalSymbol(first) === canonicalSymbol(second);
}
