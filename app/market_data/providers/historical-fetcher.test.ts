/*
 * Runs the fetcher against small shell scripts that take the place of Python, so real child
 * processes are started but no bars are fetched. One of them echoes its command line inside a
 * valid document, which lets the cases check the arguments through the answer itself. Others hang,
 * stay silent or fail, to show when the next interpreter is tried. The tables at the end test the
 * output parser alone, without a process.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { WAIT_TIMEOUT_MS } from '../../../tests/helpers/wait-timeout';
import { createHistoricalFetcher, parseFetcherOutput } from './historical-fetcher';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'fetcher-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** An interpreter that runs these shell lines instead of the script; `$@` is its command line. */
function interpreter(name: string, ...lines: string[]): string {
  const file = path.join(folder, name);
  writeFileSync(file, ['#!/bin/sh', ...lines].join('\n'));
  // The fetcher starts this file directly by its path, so it must be executable.
  chmodSync(file, 0o755);
  return file;
}

const config = {
  timeoutMs: WAIT_TIMEOUT_MS,
  clientIdBase: 7400,
  clientIdCount: 8,
  ibConcurrency: 2,
};
/**
 * `$*` joins the arguments with spaces into one string, so the document stays valid JSON only
 * while no argument contains a quote or a backslash.
 */
const answering = `printf '{"success":true,"data":[],"request":{"arguments":"%s"}}' "$*"`;

function createFetcher(...interpreters: string[]) {
  const script = path.join(folder, 'fetch.py');
  return createHistoricalFetcher({
    script,
    config,
    barsFolder: '/bars',
    getInterpreters: () => interpreters,
  });
}

const request = { symbol: 'brk.b', startDate: '2026-03-02', endDate: '2026-03-03' };

describe('createHistoricalFetcher', () => {
  it('passes all options to the script, with the current IB address', async () => {
    const fetchBars = createFetcher(interpreter('python', answering));
    const ask = async (more: object = {}) => {
      const answer = await fetchBars({ ...request, ...more }, { providerId: 'ib' });
      // Removes the random folder name, so that the script appears simply as `fetch.py`.
      return String(answer.request['arguments']).replace(`${folder}/`, '');
    };
    vi.stubEnv('IB_HOST', '');
    vi.stubEnv('IB_PORT', '4002');
    expect(await ask()).toBe(
      '-u fetch.py --symbol BRK.B --start-date 2026-03-02 --end-date 2026-03-03 --bar-size 1 min' +
        ' --what-to-show TRADES --host 127.0.0.1 --port 4002 --provider-id ib' +
        ' --parquet-root /bars --client-id 7401',
    );
    // Changed after the fetcher was created, to show that the address is looked up at each fetch.
    vi.stubEnv('IB_PORT', '7497');
    const options = {
      extendedHours: true,
      forceRefresh: true,
      allowBarSizeFallback: true,
      startTime: ' 09:30 ',
      endTime: ' ',
      clientId: 12,
    };
    // The blank end time is left out and the start time is trimmed. The requested id 12 is used as
    // it is and doesn't advance the rotation.
    expect(await ask(options)).toMatch(
      /--port 7497 --provider-id ib --extended-hours --force-refresh --allow-bar-size-fallback --start-time 09:30 --parquet-root \/bars --client-id 12$/,
    );
    const ids: string[] = [];
    // Ids that aren't positive integers are replaced from the rotation. The first request took
    // 7401, so these eight continue at 7402 and the last wraps round to 7401.
    for (const clientId of [0, 2.5, -3, 0, 0, 0, 0, 0])
      ids.push((await ask({ clientId })).slice(-4));
    expect(ids).toEqual(['7402', '7403', '7404', '7405', '7406', '7407', '7408', '7401']);
  });

  it('tries the next interpreter with the next client id, but not after a timeout', async () => {
    const works = interpreter('works', answering);
    const missing = path.join(folder, 'missing');
    const silent = interpreter('silent', 'exit 0');
    // The missing file uses up 7401 and the silent one 7402, which leaves 7403 for the one that
    // works.
    const answer = await createFetcher(missing, silent, works)(request, { providerId: 'yf' });
    expect(answer.request['arguments']).toMatch(/--client-id 7403$/);

    const hangs = interpreter('hangs', 'sleep 60');
    // If the timeout didn't end the fetch, `works` would answer and the promise would resolve.
    await expect(
      createFetcher(hangs, works)({ ...request, timeoutMs: 200 }, { providerId: 'yf' }),
    ).rejects.toThrow('Historical fetcher timed out after 200ms.');
    // Only the last failure is reported, here that of `silent`. With no interpreters at all, the
    // initial error remains.
    await expect(createFetcher(missing, silent)(request, { providerId: 'yf' })).rejects.toThrow(
      'Historical fetcher returned no output.',
    );
    await expect(createFetcher()(request, { providerId: 'yf' })).rejects.toThrow(
      'Failed to run historical data fetcher.',
    );
  });

  it('returns the diagnostics of the script, whatever its exit status', async () => {
    const noisy = interpreter(
      'noisy',
      'echo "a note"',
      'echo \'{"success":false,"error":"No.","data":[]}\'',
      'echo "a warning" >&2',
      'exit 3',
    );
    const answer = await createFetcher(noisy)(request, { providerId: 'yf' });
    expect(answer).toMatchObject({ success: false, error: 'No.', stderr: 'a note\na warning' });
  });
});

// Each row holds the output, the first bar expected and the noise expected. With two documents the
// later one wins, and the earlier one becomes noise; lines after the document, such as `The end`,
// are dropped.
it.each([
  ['{"data":[1]}\n{"data":[2]}\r\nThe end', 2, '{"data":[1]}'],
  ['{\n"data": [3]\n}', 3, ''],
  ['Loading {"data":[]}\n{"data":[4]}', 4, 'Loading {"data":[]}'],
])('parses the document in %j', (output, bar, noise) => {
  const found = parseFetcherOutput(output);
  expect([found.document.data[0], found.noise]).toEqual([bar, noise]);
});

// A document spread over several lines is accepted only if nothing else is printed. `5` and `null`
// are valid JSON but hold no list of bars.
it.each(['note\n{\n"data": []\n}', '5', 'null', '{"data":'])('rejects %j', (output) => {
  expect(() => parseFetcherOutput(output)).toThrow(/^Historical fetcher returned invalid JSON: ./);
});
