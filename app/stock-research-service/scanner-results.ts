/** The results file that an outside scanner process may leave. The app itself never writes it. */
import { readTextFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { errorMessage } from '../shared/errors';
import { isRecent } from '../shared/recency';
import { isRecord, readList } from '../shared/value-readers';

const logger = createLogger('Scanner');
const CACHE_TTL_MS = 5000;

export type ScannerResultsReader = () => Record<string, unknown>[];

/** Returns `readScannerResults`, which lists the file's rows; none when it is missing. Throws if it can't be read. */
export function createScannerResultsReader(file: string): ScannerResultsReader {
  let last: { rows: ReturnType<ScannerResultsReader>; readAt: number } | null = null;
  return function readScannerResults() {
    if (last && isRecent(last.readAt, CACHE_TTL_MS, Date.now())) return last.rows;
    const text = readTextFileSync(file);
    if (text === null) {
      logger.warn(`Results file not found: ${file}`);
      return [];
    }
    try {
      const content: unknown = JSON.parse(text);
      const rows = readList(isRecord(content) && content['data']).filter(isRecord);
      last = { rows, readAt: Date.now() };
      return rows;
    } catch (error) {
      // The writer may be halfway through the file.
      if (!last) throw error;
      logger.warn('JSON parse error, returning cached results:', errorMessage(error, 'unknown'));
      return last.rows;
    }
  };
}
