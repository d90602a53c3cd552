import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { X509Certificate } from 'node:crypto';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { getDesktopPathEntries, getSearchPathEntries, type Machine } from '../platform/search-path';
import { buildCertificateEnv, hasRootCertificates } from './certificates';
import { buildBackgroundSpawnOptions, buildChildProcessEnv, buildPythonEnv } from './child-env';
import { APP_DATA_ROOT, resolveRuntimeFolders } from './folders';
import { getPythonCandidates } from './interpreters';

function machineWith(changes: Partial<Machine> = {}): Machine {
  const homeFolder = changes.platform === 'win32' ? 'C:\\Users\\me' : '/home/me';
  return { platform: 'linux', env: {}, homeFolder, exists: () => false, ...changes };
}

describe('the folders', () => {
  it('lie in the app folder of a checkout, and outside the archive of a package', () => {
    const checkout = resolveRuntimeFolders('/code/app', machineWith());
    expect(checkout).toMatchObject({ filesRoot: '/code/app', dataRoot: '/code/app' });

    const packaged = resolveRuntimeFolders('/opt/nimbrel/app.asar', machineWith());
    expect(packaged).toEqual({
      filesRoot: '/opt/nimbrel/app.asar.unpacked',
      userDataRoot: '/home/me/.config/nimbrel',
      dataRoot: '/home/me/.config/nimbrel',
    });
  });

  it.each([
    [machineWith({ platform: 'darwin' }), '/home/me/Library/Application Support/Nimbrel'],
    [machineWith({ platform: 'win32' }), 'C:\\Users\\me\\AppData\\Roaming\\Nimbrel'],
    [machineWith({ env: { XDG_CONFIG_HOME: '/config' } }), '/config/nimbrel'],
    [machineWith({ env: { QELT_USER_DATA_DIR: '/user' } }), '/user'],
  ])('of the user follow the system and the settings (%#)', (machine, expected) => {
    expect(resolveRuntimeFolders('/code/app', machine).userDataRoot).toBe(expected);
  });

  it('mean the same for children, whose working folder is another one', () => {
    const machine = machineWith({ env: { QELT_DATA_ROOT: 'run' } });
    expect(resolveRuntimeFolders('/code/app', machine).dataRoot).toBe(path.resolve('run'));
  });
});

describe('the Python interpreters', () => {
  const runner = '/app/desktop/python-runner/qelt-python-runner/qelt-python-runner';

  it.each([
    ['none on disk', {}, [], ['python3', 'python']],
    ['a bare command of the user', { QELT_PYTHON_RUNNER: 'py' }, [], ['py', 'python3', 'python']],
    [
      'all kinds, each once, missing files left out',
      { QELT_PYTHON_RUNNER: '/gone', PYTHON_BIN: 'python3', PYTHON: '/usr/bin/python3' },
      [runner, '/usr/bin/python3'],
      [runner, 'python3', '/usr/bin/python3', 'python'],
    ],
  ])('come in order: %s', (_case, env, files: string[], expected) => {
    const machine = machineWith({ env, exists: (file) => files.includes(file) });
    expect(getPythonCandidates(machine, '/app')).toEqual(expected);
  });
});

describe('the search path', () => {
  it('keeps the order of the user and adds each install folder once', () => {
    const env = { PATH: '/usr/bin::/mine', HOME: '/home/me' };
    expect(getSearchPathEntries(machineWith({ env })).slice(0, 3)).toEqual([
      '/usr/bin',
      '/mine',
      '/home/me/.local/bin',
    ]);
    expect(getSearchPathEntries(machineWith({ env: { PATH: '/mine' } }))).toEqual([
      '/mine',
      ...getDesktopPathEntries(machineWith()),
    ]);
  });

  it('knows the install folders of Windows', () => {
    const folders = getDesktopPathEntries(
      machineWith({ platform: 'win32', env: { ProgramFiles: 'D:\\Programs' } }),
    );
    expect(folders).toHaveLength(15 + 24);
    expect(folders.slice(12, 18)).toEqual([
      'D:\\Programs\\nodejs',
      'D:\\Programs\\Git\\cmd',
      'C:\\Program Files (x86)\\Git\\cmd',
      'C:\\Users\\me\\AppData\\Local\\Programs\\Python\\Python314',
      'C:\\Users\\me\\AppData\\Local\\Programs\\Python\\Python314\\Scripts',
      'D:\\Programs\\Python\\Python314',
    ]);
  });
});

describe('the environment of a child', () => {
  const secrets = {
    ALPACA_API_SECRET_KEY: 'a',
    ALPACA_MARKET_DATA_API_SECRET_KEY: 'b',
    ALPACA_DATA_API_SECRET_KEY: 'c',
    GOOGLE_OAUTH_CLIENT_SECRET: 'd',
    FINNHUB_API_KEY: 'e',
  };

  it('holds a secret only when the caller names it', () => {
    const machine = machineWith({ env: { ...secrets, ALPACA_API_KEY_ID: 'id' } });
    const asked = { ALPACA_DATA_API_SECRET_KEY: 'c' };
    const env = buildChildProcessEnv(asked, machine);
    expect(env).toEqual({ ALPACA_API_KEY_ID: 'id', ...asked, PATH: env['PATH'] });
  });

  it('has one search path on Windows, however it is spelled', () => {
    const machine = machineWith({ platform: 'win32', env: { Path: 'C:\\mine', PATH: 'C:\\mine' } });
    const names = Object.keys(buildChildProcessEnv({}, machine));
    expect(names).toEqual(['PATH']);
    expect(buildChildProcessEnv({ Path: 'D:\\other' }, machine)).toEqual({ Path: 'D:\\other' });
  });

  it('tells Python where the data lies, unless the caller says otherwise', () => {
    expect(buildPythonEnv()).toMatchObject({ QELT_DATA_ROOT: APP_DATA_ROOT, PYTHONUTF8: '1' });
    expect(buildPythonEnv({ QELT_DATA_ROOT: '/x' })).toMatchObject({ QELT_DATA_ROOT: '/x' });
  });

  it('keeps its window hidden on Windows', () => {
    expect(buildBackgroundSpawnOptions({ cwd: '/x' }, 'win32')).toEqual({
      cwd: '/x',
      windowsHide: true,
    });
    expect(buildBackgroundSpawnOptions({ windowsHide: false }, 'win32').windowsHide).toBe(false);
    expect(buildBackgroundSpawnOptions({}, 'darwin')).toEqual({});
  });
});

describe('root certificates', () => {
  const installed = '/Library/Frameworks/Python.framework/Versions/3.13';

  it.each([
    ['darwin', `${installed}/bin/python3.13`, [], false],
    ['darwin', `${installed}/bin/python3.13`, [`${installed}/etc/openssl/cert.pem`], true],
    ['darwin', '/usr/bin/python3', [], true],
    ['darwin', '/app/qelt-python-runner', [], false],
    ['linux', '/usr/bin/python3', [], false],
    ['linux', '/usr/bin/python3', ['/etc/pki/tls/certs/ca-bundle.crt'], true],
    ['win32', 'C:\\python.exe', [], true],
  ] as const)('on %s, %s with %j has some: %s', (platform, interpreter, files, expected) => {
    const exists = (file: string) => (files as readonly string[]).includes(file);
    expect(hasRootCertificates(interpreter, machineWith({ platform, exists }))).toBe(expected);
  });

  it('are written for an interpreter without, unless the user has chosen some', () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-certificates-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    vi.stubEnv('SSL_CERT_DIR', '');
    vi.stubEnv('SSL_CERT_FILE', '/chosen.pem');
    expect(buildCertificateEnv('/app/qelt-python-runner', folder)).toEqual({});

    vi.stubEnv('SSL_CERT_FILE', '');
    const file = buildCertificateEnv('/app/qelt-python-runner', folder)['SSL_CERT_FILE'];
    vi.unstubAllEnvs();
    expect(new X509Certificate(readFileSync(file ?? '')).ca).toBe(true);
  });
});
