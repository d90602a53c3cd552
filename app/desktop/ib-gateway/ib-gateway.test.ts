/*
 * Runs the open and restart actions against a fake computer instead of real programs. The fake
 * derives folders from a list of file paths and writes each open, command and pause into `steps`,
 * so a test can check both what was launched and in which order things were tried. A `works`
 * predicate decides which of those steps fail, which drives the fallbacks.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { runIBGatewayAction } from './index';
import type { GatewaySystem } from './system';

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

interface Computer {
  platform: NodeJS.Platform;
  /** Programs and apps, each with its modification time. */
  files: Record<string, number>;
  env?: NodeJS.ProcessEnv;
  /** Whether a command or opening a path succeeds. */
  works?: (step: string) => boolean;
}

/** A fake computer that records all actions. */
function createComputer({ platform, files, env = {}, works = () => true }: Computer) {
  // Must match the separator in the keys of `files`, or no folder would seem to contain anything.
  const separator = platform === 'win32' ? '\\' : '/';
  const steps: string[] = [];
  // Records the step before it can fail, so `steps` also shows the unsuccessful attempts.
  const take = async (step: string): Promise<void> => {
    steps.push(step);
    if (!works(step)) throw new Error('Failed');
  };
  const system: GatewaySystem = {
    platform,
    env,
    homeFolder: '/Users/me',
    async listFolders(folder) {
      // Folders exist only as prefixes of file paths. Listing `/Applications` with the file
      // `/Applications/IB Gateway 10.30/IB Gateway 10.30.app` yields `IB Gateway 10.30`, and the
      // set below merges folders that hold several files.
      const inside = Object.keys(files).filter((file) => file.startsWith(folder + separator));
      const names = inside.map((file) => file.slice(folder.length + 1).split(separator)[0]!);
      return [...new Set(names)];
    },
    findModifiedAt: async (file) => files[file] ?? null,
    openPath: (file) => take(file),
    // Keeps the first line of each argument, so that a long script doesn't fill the expected
    // steps.
    run: (command, args) => take([command, ...args.map((arg) => arg.split('\n')[0])].join(' ')),
    // Returns at once and only notes the duration, so a restart costs the test no waiting time.
    pause: async (durationMs) => void steps.push(`${durationMs} ms`),
  };
  return { system, steps };
}

/**
 * Given the modification time 1 in the tables, against 9 for its rivals, so it can win only by its
 * version.
 */
const macNewest = '/Applications/IB Gateway 10.30/IB Gateway 10.30.app';
const windowsNewest = 'C:\\Jts\\ibgateway\\1030\\ibgateway.exe';

// Each row holds a case name, a computer and the expected `launchedPath`. Every step succeeds
// here, so the first candidate in the order is the one reported. In the first row 10.30 must beat
// 10.9, which a comparison as text or as decimal numbers would get wrong. In the row with a user's
// choice, a missing file and a blank setting are passed over before the third variable counts.
test.each<[string, Computer, string]>([
  [
    'the newest app, wherever it lies',
    {
      platform: 'darwin',
      files: {
        '/Applications/IB Gateway.app': 9,
        '/Applications/IB Gateway 10.9.app': 9,
        '/Applications/IB Gateway 10.30/IB Gateway 10.30 Uninstaller.app': 9,
        [macNewest]: 1,
        '/Users/me/Applications/IB Gateway 10.19/IB Gateway 10.19.app': 9,
      },
    },
    macNewest,
  ],
  [
    'the later of two with one version',
    {
      platform: 'darwin',
      files: {
        '/Applications/ib gateway 10.30.app': 1,
        '/Users/me/Applications/IB Gateway 10.30.app': 2,
      },
    },
    '/Users/me/Applications/IB Gateway 10.30.app',
  ],
  [
    'the one that the user has named, when it is there',
    {
      platform: 'darwin',
      files: { [macNewest]: 1, '/mine/Gateway.app': 1 },
      env: {
        IB_GATEWAY_APP_PATH: '/gone.app',
        IB_GATEWAY_PATH: ' ',
        IB_GATEWAY_EXE: '/mine/Gateway.app',
      },
    },
    '/mine/Gateway.app',
  ],
  ['an app that only the system knows', { platform: 'darwin', files: {} }, 'IB Gateway'],
  [
    'the newest program',
    {
      platform: 'win32',
      files: {
        'C:\\Jts\\ibgateway\\1019\\ibgateway.exe': 9,
        [windowsNewest]: 1,
        'C:\\Jts\\ibgateway\\ibgateway.exe': 9,
      },
    },
    windowsNewest,
  ],
  [
    'a program in its usual place',
    {
      platform: 'win32',
      files: { 'D:\\Programs\\Interactive Brokers\\IB Gateway\\ibgateway.exe': 1 },
      env: { ProgramFiles: 'D:\\Programs' },
    },
    'D:\\Programs\\Interactive Brokers\\IB Gateway\\ibgateway.exe',
  ],
  ['a shortcut', { platform: 'win32', files: {} }, 'Windows shortcut search'],
])('opens %s', async (_case, computer, launchedPath) => {
  const { system } = createComputer(computer);
  expect(await runIBGatewayAction('open', system)).toEqual({
    success: true,
    action: 'open',
    platform: computer.platform,
    launchedPath,
    message: 'IB Gateway launch was requested. Sign in there if Interactive Brokers asks.',
  });
});

// With every step failing, the whole order of attempts becomes visible: all paths from the newest
// version, then the same apps by name, then the plain name.
test('tries the next installation if one fails to open', async () => {
  const older = '/Applications/IB Gateway 10.19.app';
  const files = { [macNewest]: 1, [older]: 1 };
  const { system, steps } = createComputer({ platform: 'darwin', files, works: () => false });
  await expect(runIBGatewayAction('open', system)).rejects.toThrow(/set IB_GATEWAY_APP_PATH/);
  expect(steps).toEqual([
    macNewest,
    older,
    'open -a IB Gateway 10.30',
    'open -a IB Gateway 10.19',
    'open -a IB Gateway',
  ]);
  const windows = createComputer({ platform: 'win32', files: {}, works: () => false });
  await expect(runIBGatewayAction('open', windows.system)).rejects.toThrow(/set IB_GATEWAY_EXE/);
  // Linux is refused before any search, although the files exist.
  const linux = createComputer({ platform: 'linux', files });
  await expect(runIBGatewayAction('open', linux.system)).rejects.toThrow('on macOS and Windows.');
});

test('a restart first stops a running IB Gateway', async () => {
  const mac = createComputer({
    platform: 'darwin',
    files: { [macNewest]: 1 },
    // Only opening the app succeeds. All four stop commands fail, as they do when nothing is
    // running, and the restart must go on regardless.
    works: (step) => step === macNewest,
  });
  expect(await runIBGatewayAction('restart', mac.system)).toMatchObject({ action: 'restart' });
  expect(mac.steps).toEqual([
    'osascript -e tell application "IB Gateway 10.30" to quit',
    'osascript -e tell application "IB Gateway" to quit',
    'pkill -TERM -f IB Gateway',
    'pkill -TERM -f ibgateway',
    '2000 ms',
    macNewest,
  ]);
  const windows = createComputer({ platform: 'win32', files: { [windowsNewest]: 1 } });
  await runIBGatewayAction('restart', windows.system);
  // The script starts with a line break, so its recorded first line is empty and the step ends in
  // a space.
  expect(windows.steps).toEqual([
    'powershell.exe -NoProfile -ExecutionPolicy Bypass -Command ',
    '2000 ms',
    windowsNewest,
  ]);
});

test("the demo doesn't touch the user's IB Gateway", async () => {
  const { system, steps } = createComputer({ platform: 'darwin', files: { [macNewest]: 1 } });
  const demo = { ...system, env: { NIMBREL_DEMO: '1' } };
  await expect(runIBGatewayAction('restart', demo)).rejects.toThrow('The demo neither starts');
  // Not even the stop commands may run: the demo is refused before the first step.
  expect(steps).toEqual([]);
});
