import type { ClientStrategyDocument } from './client-strategies';
import { codedText, type CodedText } from './coded-texts';
import { normalizeSymbol } from './symbols';
import { isRecord, readText } from './value-readers';

/** People and tools write a single symbol as a text. */
const toList = (value: unknown) => (typeof value === 'string' ? [value] : value);

/**
 * Reads a strategy that was stored or sent. Tools write a null name, but screens need a text or none.
 * What is wrong with its symbols, `findSymbolProblem` returns.
 */
export function readStrategy(stored: ClientStrategyDocument): ClientStrategyDocument {
  const { name, ...nameless } = stored;
  const strategy = name === undefined || typeof name === 'string' ? stored : nameless;
  const { symbols, contextSymbols } = strategy;
  if (typeof symbols !== 'string' && typeof contextSymbols !== 'string') return strategy;
  return {
    ...strategy,
    symbols: toList(symbols) as string[] | undefined,
    contextSymbols: toList(contextSymbols) as string[] | undefined,
  };
}

/**
 * Returns why a strategy can't run anywhere, or null. Without symbols of its own it would trade the
 * selected one, which nobody has asked for.
 */
export function findSymbolProblem({
  symbols,
  contextSymbols,
}: ClientStrategyDocument): CodedText | null {
  for (const [field, list = []] of Object.entries({ symbols, contextSymbols })) {
    if (list !== null && !Array.isArray(list)) return codedText('NO_SYMBOL_LIST', { field });
    const wrong = list?.find((symbol) => normalizeSymbol(symbol) === '');
    if (wrong !== undefined) {
      const symbol = isRecord(wrong) ? JSON.stringify(wrong) : readText(wrong);
      return codedText('SYMBOL_WITHOUT_PRICES', { field, symbol });
    }
  }
  return null;
}
