import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startIbGatewayStandIn } from '../../stand-ins/ib-gateway';
import { isListening } from '../platform/listening';
import { createIbConnection } from './connection';
import { detectIBPort } from './port-detection';

vi.mock(import('../platform/listening'), { spy: true });

const question = { host: '127.0.0.1', preferredPort: 4002, clientId: 906, accepts: () => true };
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-probe-'));
  vi.stubEnv('IB_PORT', '5000');
});
afterEach(() => {
  vi.unstubAllEnvs();
  // Drops the stubbed answers, which would otherwise reach the next test.
  vi.mocked(isListening).mockReset();
  rmSync(folder, { recursive: true });
});

/**
 * A fake interpreter that logs the port and runs these shell lines; `$6` is the port. All ports seem to
 * be open.
 */
function stubPython(lines: string, variable = 'QELT_PYTHON_RUNNER'): string {
  vi.mocked(isListening).mockResolvedValue(true);
  const file = path.join(folder, variable);
  // A call with fewer than six arguments logs nothing. The file is named after its variable, so
  // two interpreters can coexist and share one log.
  writeFileSync(file, `#!/bin/sh\n[ "$6" ] && echo "$6" >> '${folder}/ports'\n${lines}\n`, {
    mode: 0o700,
  });
  vi.stubEnv(variable, file);
  return file;
}
const readPorts = () => readFileSync(path.join(folder, 'ports'), 'utf8').trim().split('\n');

test('detects the port and the type of an account', async () => {
  const gateway = await startIbGatewayStandIn({ accountId: 'U1234567' });
  try {
    // The search ends at the first accepted port, so the preferred one is the only one attempted.
    const found = await detectIBPort({ ...question, preferredPort: gateway.port });
    expect(found).toMatchObject({
      success: true,
      port: gateway.port,
      attemptedPorts: [gateway.port],
      sample: 'live account',
      latencyMs: expect.any(Number) as number,
    });
    expect(gateway.connectedClients()).toEqual([]);
  } finally {
    await gateway.stop();
  }
});

test('tries the requested port, the configured one and the defaults, each once', async () => {
  stubPython(`echo '{"success": false, "error": "closed"}'; exit 1`);
  // The requested 4002 comes first, then 5000 from `IB_PORT`, then the defaults, where 4002 is
  // dropped as a duplicate.
  const attemptedPorts = [4002, 5000, 7497, 7496, 4001];
  expect(await detectIBPort(question)).toEqual({
    success: false,
    attemptedPorts,
    error: attemptedPorts.map((port) => `${port}: closed`).join(' | '),
  });
  expect(readPorts()).toEqual(attemptedPorts.map(String));
  // Only 5000 is probed and gives a reason, yet the failure still lists all candidates.
  vi.mocked(isListening).mockImplementation(async (_, port) => port === 5000);
  expect(await detectIBPort(question)).toMatchObject({
    attemptedPorts,
    error: '5000: closed',
  });

  // The answer is the last line that parses as a JSON object, so the text before it and the broken
  // `[1` after it are skipped. `{}` has no `success` and counts as a failure.
  const python = stubPython(
    `echo 'starting'; [ "$6" = 7496 ] && echo '{"success": true}' || echo '{}'; echo '[1'`,
  );
  expect(await detectIBPort({ ...question, preferredPort: 7497 })).toEqual({
    success: true,
    port: 7496,
    attemptedPorts: [7497, 5000, 7496],
    python,
  });
});

test('an API’s rejection takes precedence over closed ports', async () => {
  stubPython(
    `[ "$6" = 7497 ] && echo '{"success": false, "answered": true, "error": "Accept the terms."}' || echo '{"success": false, "error": "closed"}'`,
  );
  expect(await detectIBPort(question)).toMatchObject({
    success: false,
    error: '7497: Accept the terms.',
  });
});

test('tries the next interpreter if one produces no result', async () => {
  // Without JSON on stdout, the probe goes on to the next interpreter for the same port, hence
  // 4002 twice in the log.
  stubPython('echo "no module" >&2');
  const python = stubPython(`echo '{"success": true}'`, 'PYTHON_BIN');
  expect(await detectIBPort(question)).toMatchObject({ port: 4002, python });
  expect(readPorts()).toEqual(['4002', '4002']);
});

test('a stopped connection tries no further port', async () => {
  stubPython('sleep 20');
  vi.stubEnv('BROKER_PROFILE', 'ib');
  const ib = createIbConnection({
    settings: { mergeSettings: () => undefined },
    onEvent: () => undefined,
    refreshRuntime: () => undefined,
    onChange: () => undefined,
  });
  const search = ib.findPort();
  // Reading the log throws until the script has started; `waitFor` retries until then.
  await vi.waitFor(() => expect(readPorts()).toEqual(['5000']));
  ib.stop();
  // The abort makes the probe reject, which leaves the loop over the ports; `find` turns that into
  // null.
  expect(await search).toBe(null);
  expect(readPorts()).toEqual(['5000']);
});
