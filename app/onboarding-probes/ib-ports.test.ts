import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startIbGatewayStandIn } from '../../stand-ins/ib-gateway';
import { detectIBPort } from './ib-ports';

const question = { host: '127.0.0.1', preferredPort: 4002, clientId: 906 };
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-probe-'));
  vi.stubEnv('IB_PORT', '5000');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** An interpreter that notes the port and runs these lines; `$6` is the port. */
function stubPython(lines: string, variable = 'QELT_PYTHON_RUNNER'): string {
  const file = path.join(folder, variable);
  writeFileSync(file, `#!/bin/sh\necho "$6" >> '${folder}/ports'\n${lines}\n`, { mode: 0o700 });
  vi.stubEnv(variable, file);
  return file;
}
const readPorts = () => readFileSync(path.join(folder, 'ports'), 'utf8').trim().split('\n');

test('finds the API of a real account, and what kind it is', async () => {
  const gateway = await startIbGatewayStandIn({ accountId: 'U1234567' });
  try {
    const found = await detectIBPort({ ...question, preferredPort: gateway.port });
    expect(found).toMatchObject({
      ...{ success: true, port: gateway.port, attemptedPorts: [gateway.port] },
      ...{ sample: 'live account', latencyMs: expect.any(Number) as number },
    });
    expect(gateway.connectedClients()).toEqual([]);
  } finally {
    await gateway.stop();
  }
});

test('asks at the wanted port, that of the settings and the standard ones, each once', async () => {
  stubPython(`echo '{"success": false, "error": "closed"}'; exit 1`);
  expect(await detectIBPort({ ...question, excludedPorts: [7496, 4001] })).toEqual({
    success: false,
    attemptedPorts: [4002, 5000, 7497],
    error: '4002: closed | 5000: closed | 7497: closed',
  });
  expect(readPorts()).toEqual(['4002', '5000', '7497']);

  const python = stubPython(
    `echo 'starting'; [ "$6" = 7496 ] && echo '{"success": true}' || echo '{}'; echo '[1'`,
  );
  expect(await detectIBPort({ ...question, preferredPort: 7497 })).toEqual({
    ...{ success: true, port: 7496, attemptedPorts: [7497, 5000, 7496], python },
  });
});

test('the refusal of an API that is there says more than the closed ports', async () => {
  stubPython(
    `[ "$6" = 7497 ] && echo '{"success": false, "answered": true, "error": "Accept the terms."}' || echo '{"success": false, "error": "closed"}'`,
  );
  expect(await detectIBPort(question)).toMatchObject({
    ...{ success: false, error: '7497: Accept the terms.' },
  });
});

test('an interpreter that gives no answer makes way for the next', async () => {
  stubPython('echo "no module" >&2');
  const python = stubPython(`echo '{"success": true}'`, 'PYTHON_BIN');
  expect(await detectIBPort(question)).toMatchObject({ port: 4002, python });
  expect(readPorts()).toEqual(['4002', '4002']);
});
