import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { IBApiService } from './ib-api-service';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'ib-api-'));
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

/** A service whose interpreter runs this shell line; `$@` is the command line. */
function createService(line: string): IBApiService {
  const interpreter = path.join(folder, 'python');
  writeFileSync(interpreter, `#!/bin/sh\n${line}\n`);
  chmodSync(interpreter, 0o755);
  return new IBApiService({
    script: path.join(folder, 'fetch.py'),
    findInterpreter: async () => interpreter,
    now: () => Date.parse('2026-03-31T15:00:00Z'),
  });
}

it.each([
  ['20240607', '2 W', '2024-05-24', '2024-06-07'],
  ['', '1 M', '2026-03-03', '2026-03-31'],
  ['2026-03-02T20:00:00Z', '1Y', '2025-03-02', '2026-03-02'],
  ['no date', 'long', '2026-03-30', '2026-03-31'],
])('parses the end %j and the duration %j', async (end, duration, first, last) => {
  const service = createService(`printf '["%s"]' "$*"`);
  const [line] = await service.getHistoricalData('AAPL', '1 day', duration, 'TRADES', end);
  expect(line).toMatch(
    new RegExp(
      `^-u \\S+ --symbol AAPL --start-date ${first} --end-date ${last} --bar-size 1 day --what-to-show TRADES$`,
    ),
  );
});

it.each([
  [`echo '{"success":false,"error":"No bars."}'`, 'No bars.'],
  ['echo oops', 'Failed to parse historical data from Python script.'],
  ['echo broken >&2; exit 2', 'Python script failed: broken'],
])('rejects when the script runs %j', async (line, message) => {
  await expect(createService(line).getHistoricalData('AAPL')).rejects.toThrow(message);
});
