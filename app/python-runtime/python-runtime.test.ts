/*
 * Checks where the app keeps its files, which Python it runs and what environment its child
 * processes get. Most tests describe a made-up computer with `machineWith` and pass it in, so the
 * rules for Linux, macOS and Windows can be checked on a single system. The tests of interpreter
 * probing and of written certificates use real temporary folders and stubbed environment variables
 * instead. The modules remember probed commands and the last certificate file between calls, so
 * these tests work with paths of their own.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { X509Certificate } from 'node:crypto';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { getDesktopPathEntries, getSearchPathEntries, type Machine } from '../platform/search-path';
import { buildCertificateEnv, hasRootCertificates } from './certificates';
import { buildBackgroundSpawnOptions, buildChildProcessEnv, buildPythonEnv } from './child-env';
import { APP_DATA_ROOT, resolveRuntimeFolders } from './folders';
import { findPython, getPythonCandidates } from './interpreters';

/**
 * By default a Linux computer without variables or files. `changes` is spread last, so a case can
 * replace each part. Only Windows gets another home folder; macOS cases share `/home/me`, which is
 * why their expected paths begin with it.
 */
function machineWith(changes: Partial<Machine> = {}): Machine {
  const homeFolder = changes.platform === 'win32' ? 'C:\\Users\\me' : '/home/me';
  return { platform: 'linux', env: {}, homeFolder, exists: () => false, ...changes };
}

describe('the folders', () => {
  it('are in the app folder of a checkout, and outside the archive of a package', () => {
    // Only the last part of the path decides: `app.asar` means a package, and anything else is a
    // checkout, which keeps its data beside the code.
    const checkout = resolveRuntimeFolders('/code/app', machineWith());
    expect(checkout).toMatchObject({ filesRoot: '/code/app', dataRoot: '/code/app' });

    const packaged = resolveRuntimeFolders('/opt/nimbrel/app.asar', machineWith());
    expect(packaged).toEqual({
      filesRoot: '/opt/nimbrel/app.asar.unpacked',
      userDataRoot: '/home/me/.config/nimbrel',
      dataRoot: '/home/me/.config/nimbrel',
    });
  });

  // `QELT_USER_DATA_DIR` is used as it stands, while `XDG_CONFIG_HOME` only replaces `~/.config`
  // and still gets the app's name appended.
  it.each([
    [machineWith({ platform: 'darwin' }), '/home/me/Library/Application Support/Nimbrel'],
    [machineWith({ platform: 'win32' }), 'C:\\Users\\me\\AppData\\Roaming\\Nimbrel'],
    [machineWith({ env: { XDG_CONFIG_HOME: '/config' } }), '/config/nimbrel'],
    [machineWith({ env: { QELT_USER_DATA_DIR: '/user' } }), '/user'],
  ])('of the user follow the system and the settings (%#)', (machine, expected) => {
    expect(resolveRuntimeFolders('/code/app', machine).userDataRoot).toBe(expected);
  });

  it('are absolute, because children have other working directories', () => {
    const machine = machineWith({ env: { QELT_DATA_ROOT: 'run' } });
    expect(resolveRuntimeFolders('/code/app', machine).dataRoot).toBe(path.resolve('run'));
  });
});

describe('the Python interpreters', () => {
  const runner = '/app/desktop/python-runner/qelt-python-runner/qelt-python-runner';
  const systemPython = '/usr/bin/python3';
  const pypy = '/usr/bin/pypy';
  // `/gone` isn't among the files of the case, so it must be skipped, and `PYTHON` repeats an
  // interpreter that is also found as an installed one, so it must not appear twice.
  const chosen = { QELT_PYTHON_RUNNER: '/gone', PYTHON_BIN: 'pypy', PYTHON: systemPython };
  const installed = 'C:\\Users\\me\\AppData\\Local\\Programs\\Python\\Python312\\python.exe';
  // A newer version than the user's own installation. It is expected first, so the version counts
  // for more than the folder.
  const forAll = 'C:\\Program Files\\Python313\\python.exe';

  // In the third case, `/gone` drops out, the bundled runner comes first, `pypy` is found through
  // the search path but stays a bare name, and `/usr/bin/python3` appears once. The bare `python3`
  // is found too, but the fake test rejects it. On Windows `py` and `python` are expected without
  // existing files, since the commands there are listed unchecked.
  it.each<[string, NodeJS.Platform, NodeJS.ProcessEnv, files: string[], expected: string[]]>([
    ['the system has', 'linux', {}, [systemPython], [systemPython]],
    ['the user chose', 'linux', { PYTHON: 'pypy' }, [pypy, systemPython], ['pypy', systemPython]],
    [
      'ship with the app, each once',
      'linux',
      chosen,
      [runner, pypy, systemPython],
      [runner, 'pypy', systemPython],
    ],
    [
      'macOS has with its developer tools',
      'darwin',
      {},
      [systemPython, '/Library/Developer/CommandLineTools'],
      [systemPython],
    ],
    [
      "Python's installer put on Windows",
      'win32',
      {},
      [installed, forAll],
      [forAll, installed, 'py', 'python'],
    ],
    ['run on Windows', 'win32', { PYTHON_BIN: 'python3' }, [], ['py', 'python']],
  ])('are those that %s', async (_case, platform, env, files, expected) => {
    const machine = machineWith({ platform, env, exists: (file) => files.includes(file) });
    // On Windows the alias that only opens the Microsoft Store, elsewhere one that is too old.
    const isPython = (command: string) => command !== 'python3';
    const found = [];
    for await (const python of getPythonCandidates(machine, '/app', isPython)) found.push(python);
    expect(found).toEqual(expected);
  });

  it.each<NodeJS.Platform>(['linux', 'darwin', 'win32'])(
    'may be missing on %s',
    async (platform) => {
      // On macOS it is only a placeholder, which opens a window when it is run.
      const exists = (file: string) => platform === 'darwin' && file === systemPython;
      const machine = machineWith({ platform, exists });
      // The three systems get here differently: Linux has no candidates at all, macOS drops its
      // placeholder because the developer tools are absent, and Windows still lists its commands,
      // which the fake test turns down. With nothing to yield, the first `next()` already runs
      // into the error.
      const candidates = getPythonCandidates(machine, '/app', () => false);
      await expect(candidates.next()).rejects.toThrow('Install it from python.org');
    },
  );

  it('are tested once each, and only until one works', async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-pythons-'));
    onTestFinished(() => {
      rmSync(folder, { recursive: true });
      vi.unstubAllEnvs();
    });
    const runs = path.join(folder, 'runs');
    const writePython = (name: string, status: number) => {
      const file = path.join(folder, name);
      writeFileSync(file, `#!/bin/sh\necho ${name} >> '${runs}'\nexit ${status}`, { mode: 0o755 });
      return file;
    };
    // `findPython` takes no machine, so the choice goes through real variables. `PYTHON_BIN` is
    // tried before `PYTHON`, so the failing script runs first.
    vi.stubEnv('PYTHON_BIN', writePython('old', 1));
    const python = writePython('new', 0);
    vi.stubEnv('PYTHON', python);
    // Two searches at once share a single run per command, because the promise is stored before
    // the command has finished. The third search below uses the stored answers.
    expect(await Promise.all([findPython(), findPython()])).toEqual([python, python]);
    expect(await findPython()).toBe(python);
    expect(readFileSync(runs, 'utf8')).toBe('old\nnew\n');
  });
});

describe('the search path', () => {
  it('keeps the user’s order and appends each install folder once', () => {
    // The empty entry between the two colons must disappear, or it would stand for the current
    // folder on POSIX systems.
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

  it('includes the install folders of Windows', () => {
    const folders = getDesktopPathEntries(
      machineWith({ platform: 'win32', env: { ProgramFiles: 'D:\\Programs' } }),
    );
    // 15 general folders come first, then 42 for Python. The slice from 12 to 18 spans that
    // border: the last three general ones and the first three of Python's. Only paths under
    // `ProgramFiles` move to `D:`; the x86 folder keeps its default.
    expect(folders).toHaveLength(15 + 42);
    expect(folders.slice(12, 18)).toEqual([
      'D:\\Programs\\nodejs',
      'D:\\Programs\\Git\\cmd',
      'C:\\Program Files (x86)\\Git\\cmd',
      'C:\\Users\\me\\AppData\\Local\\Programs\\Python\\Python315',
      'C:\\Users\\me\\AppData\\Local\\Programs\\Python\\Python315\\Scripts',
      'D:\\Programs\\Python315',
    ]);
  });
});

describe('the environment of a child', () => {
  // `ALPACA_API_SECRET_KEY` isn't written out in the withheld list, so it checks that the secret
  // settings are included as well.
  const secrets = {
    ALPACA_API_SECRET_KEY: 'a',
    ALPACA_MARKET_DATA_API_SECRET_KEY: 'b',
    ALPACA_DATA_API_SECRET_KEY: 'c',
    GOOGLE_OAUTH_CLIENT_SECRET: 'd',
    FINNHUB_API_KEY: 'e',
    NIMBREL_LOCAL_CLOUD: 'f',
    FIREBASE_TOKEN_KEYS_URL: 'g',
    FIREBASE_SERVICE_ACCOUNT_JSON: 'h',
  };

  it('contains a secret only if the caller names it', () => {
    const machine = machineWith({ env: { ...secrets, ALPACA_API_KEY_ID: 'id' } });
    const asked = { ALPACA_DATA_API_SECRET_KEY: 'c' };
    const env = buildChildProcessEnv(asked, machine);
    // The key id isn't withheld and passes through. `PATH` is copied from the result, since its
    // content is tested above; the exact comparison is there to catch further variables.
    expect(env).toEqual({ ALPACA_API_KEY_ID: 'id', ...asked, PATH: env['PATH'] });
  });

  it('has one search path on Windows, however it is spelled', () => {
    const machine = machineWith({ platform: 'win32', env: { Path: 'C:\\mine', PATH: 'C:\\mine' } });
    const names = Object.keys(buildChildProcessEnv({}, machine));
    expect(names).toEqual(['PATH']);
    // The caller's `Path` replaces even the extended `PATH`, so nothing of the extended one
    // remains.
    expect(buildChildProcessEnv({ Path: 'D:\\other' }, machine)).toEqual({ Path: 'D:\\other' });
  });

  it('never sends local requests through a proxy', () => {
    const build = (env: NodeJS.ProcessEnv) => buildChildProcessEnv({}, machineWith({ env }));
    // The user's exceptions stay in front, and are found under the upper-case name because the
    // lower-case one is absent.
    const proxied = build({ http_proxy: 'http://proxy:8080', NO_PROXY: 'intranet' });
    expect(proxied['no_proxy']).toBe('intranet,localhost,127.0.0.1,::1');
    const everything = build({ http_proxy: 'http://proxy:8080', no_proxy: '*' });
    expect(everything).toMatchObject({ no_proxy: '*', NO_PROXY: '*' });
    // Python would then ignore the proxy of the system's settings.
    expect(build({})).not.toHaveProperty('no_proxy');
  });

  it('passes the data folder to Python, unless the caller overrides it', () => {
    const env = buildPythonEnv('python3');
    // Compared in part only, because this environment is built from the computer that runs the
    // tests.
    expect(env).toMatchObject({ QELT_DATA_ROOT: APP_DATA_ROOT, PYTHONUTF8: '1' });
    const other = buildPythonEnv('python3', { QELT_DATA_ROOT: '/x' });
    expect(other).toMatchObject({ QELT_DATA_ROOT: '/x' });
  });

  it('hides its window on Windows', () => {
    expect(buildBackgroundSpawnOptions({ cwd: '/x' }, 'win32')).toEqual({
      cwd: '/x',
      windowsHide: true,
    });
    // An explicit `false` must survive; only an absent value becomes `true`.
    expect(buildBackgroundSpawnOptions({ windowsHide: false }, 'win32').windowsHide).toBe(false);
    expect(buildBackgroundSpawnOptions({}, 'darwin')).toEqual({});
  });
});

describe('root certificates', () => {
  const installed = '/Library/Frameworks/Python.framework/Versions/3.13';

  // The same macOS installer path appears with and without its `cert.pem`, as that file alone
  // decides there. Apple's own Python counts as equipped, the bundled runner doesn't, and on Linux
  // the system's bundles decide, whichever interpreter is asked about.
  it.each([
    ['darwin', `${installed}/bin/python3.13`, [], false],
    ['darwin', `${installed}/bin/python3.13`, [`${installed}/etc/openssl/cert.pem`], true],
    ['darwin', '/usr/bin/python3', [], true],
    ['darwin', '/app/qelt-python-runner', [], false],
    ['linux', '/usr/bin/python3', [], false],
    ['linux', '/usr/bin/python3', ['/etc/pki/tls/certs/ca-bundle.crt'], true],
    ['win32', 'C:\\python.exe', [], true],
  ] as const)('on %s, %s with %j has some: %s', (platform, interpreter, files, expected) => {
    // `as const` narrows the lists to literal types, whose `includes` would not accept an ordinary
    // string.
    const exists = (file: string) => (files as readonly string[]).includes(file);
    expect(hasRootCertificates(interpreter, machineWith({ platform, exists }))).toBe(expected);
  });

  it('are passed to an interpreter without any, unless the user has set them', () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-certificates-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    vi.stubEnv('SSL_CERT_DIR', '');
    vi.stubEnv('SSL_CERT_FILE', '/chosen.pem');
    // The runner needn't exist: a path whose links can't be resolved is used as given, and its
    // file name is enough to recognize it.
    expect(buildCertificateEnv('/app/qelt-python-runner', folder)).toEqual({});

    vi.stubEnv('SSL_CERT_FILE', '');
    const file = buildCertificateEnv('/app/qelt-python-runner', folder)['SSL_CERT_FILE'];
    vi.unstubAllEnvs();
    // Parsing the file proves that it holds readable PEM, and `ca` that its first certificate may
    // sign others.
    expect(new X509Certificate(readFileSync(file ?? '')).ca).toBe(true);
  });
});
