import { canonicalSymbol } from '../../../shared/symbols';

/** A browser sends six requests at a time, and an order would wait for the histories of hundreds of symbols. */
const MAX_READINGS = 3;

/**
 * Returns a function that reads histories, a few at a time: first those of urgent symbols, which may change while
 * others wait.
 */
export function createBackgroundReading(listUrgent: () => readonly string[]) {
  const waiting: { symbol: string; start: () => void }[] = [];
  let running = 0;

  return async function readInBackground<Result>(
    symbol: string,
    read: () => Promise<Result>,
  ): Promise<Result> {
    if (running < MAX_READINGS) running += 1;
    else await new Promise<void>((start) => waiting.push({ symbol, start }));
    try {
      return await read();
    } finally {
      const urgent = new Set(listUrgent().map(canonicalSymbol));
      const first = waiting.findIndex((one) => urgent.has(canonicalSymbol(one.symbol)));
      const [next] = waiting.splice(Math.max(first, 0), 1);
      if (next) next.start();
      else running -= 1;
    }
  };
}
