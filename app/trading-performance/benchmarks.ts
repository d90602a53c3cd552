import { readTextFile } from '../platform/files';
import { createLogger } from '../platform/logger';
import { ALL_DATES, normalizeDateInput } from '../shared/date-inputs';
import type { BenchmarkChange } from '../shared/trading-performance';
import { toFiniteNumberOrNull } from '../shared/value-readers';
import { getBenchmarkFile } from './config';

const logger = createLogger('TradingPerformance');

/**
 * Splits a CSV line at its quotes: odd parts are quoted, and an empty part between two of them is
 * an escaped quote.
 */
function parseCsvLine(line: string): string[] {
  const cells = [''];
  const texts = line.split('"');
  for (const [place, text] of texts.entries()) {
    const isQuoted = place % 2 === 1;
    const isQuote = !isQuoted && text === '' && place > 0 && place < texts.length - 1;
    const [end = '', ...next] = isQuoted ? [text] : text.split(',');
    cells[cells.length - 1] += isQuote ? '"' : end;
    cells.push(...next);
  }
  return cells.map((cell) => cell.trim());
}

function parseTable(text: string): BenchmarkChange[] {
  const [header = '', ...lines] = text.split('\n').filter((line) => line.trim());
  const columns = parseCsvLine(header).map((name) => name.toLowerCase());
  return lines.flatMap((line) => {
    const cells = parseCsvLine(line);
    const read = (column: string) => cells[columns.indexOf(column)] ?? '';
    const date = normalizeDateInput(read('date'));
    const symbol = read('symbol').toUpperCase();
    if (!date || date === ALL_DATES || !symbol) return [];
    const changePct = toFiniteNumberOrNull(read('change_pct').replaceAll(',', '')) ?? 0;
    return [{ date, symbol, label: read('label') || symbol, changePct }];
  });
}

async function readTable(): Promise<BenchmarkChange[]> {
  try {
    return parseTable((await readTextFile(getBenchmarkFile())) ?? '');
  } catch (error) {
    logger.error('Failed to parse benchmark CSV:', error);
    return [];
  }
}

/**
 * The benchmarks of a day, best first. Without data for that day: of the last day before it, else
 * the newest.
 */
export async function findBenchmarks(
  date: string | null,
): Promise<{ benchmarks: BenchmarkChange[]; benchmarkSourceDate: string | null }> {
  const table = date === null || date === ALL_DATES ? [] : await readTable();
  const dates = table.map((entry) => entry.date).sort();
  const sourceDate = dates.findLast((known) => known <= date!) ?? dates.at(-1) ?? null;
  return {
    benchmarks: table
      .filter((entry) => entry.date === sourceDate)
      .sort((one, other) => other.changePct - one.changePct),
    benchmarkSourceDate: sourceDate,
  };
}
