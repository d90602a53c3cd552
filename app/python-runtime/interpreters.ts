import { spawnSync } from 'node:child_process';
import {
  buildDesktopPath,
  getWindowsPythonFolders,
  isPathLike,
  pathsOf,
  resolveExistingCommand,
  thisMachine,
  type Machine,
} from '../platform/search-path';
import { PYTHON_MISSING } from '../shared/api';
import { AppError } from '../shared/errors';
import { APP_FILES_ROOT } from './folders';

const PYTHON_MISSING_TEXT =
  'Nimbrel needs Python 3.9 or newer, which was not found on this computer. Install it from python.org, then try again.';

const posixPythons = [
  '/opt/homebrew/bin/python3.14',
  '/opt/homebrew/bin/python3',
  '/usr/local/bin/python3',
  '/usr/bin/python3',
  'python3',
  'python',
];

/** `python3` comes last: it is normally the alias that offers Python in the Microsoft Store. */
const windowsCommands = ['py', 'python', 'python3'];

/** Either holds the Python that macOS's `/usr/bin/python3` stands for. Without them it asks for them. */
const macDeveloperTools = ['/Library/Developer/CommandLineTools', '/Applications/Xcode.app'];

/** A Windows command that fails is tried again after this time: Python may yet be installed. */
const RETRY_MS = 10_000;
const triedCommands = new Map<string, { runs: boolean; triedAt: number }>();

/** A command of Windows may be no Python but an offer to install one, so it must show that it runs. */
function runsPython(command: string): boolean {
  const known = triedCommands.get(command);
  if (known?.runs || (known && performance.now() - known.triedAt < RETRY_MS)) return known.runs;
  const { status } = spawnSync(command, ['-c', 'import sys; sys.exit(sys.version_info < (3, 9))'], {
    env: { ...process.env, PATH: buildDesktopPath() },
    stdio: 'ignore',
    timeout: 10_000,
    windowsHide: true,
  });
  triedCommands.set(command, { runs: status === 0, triedAt: performance.now() });
  return status === 0;
}

/** The interpreters that somebody has installed on this computer. */
export function findSystemPythons(
  machine: Machine = thisMachine,
  isPython: (command: string) => boolean = runsPython,
): string[] {
  const { platform, exists } = machine;
  if (platform === 'win32') {
    const installed = getWindowsPythonFolders(machine)
      .map((folder) => pathsOf(machine).join(folder, 'python.exe'))
      .filter(exists);
    return installed.length > 0 ? installed : windowsCommands.filter(isPython);
  }
  const hasSystemPython = platform !== 'darwin' || macDeveloperTools.some(exists);
  return posixPythons.filter((python) => {
    const file = resolveExistingCommand(python, machine);
    return file && (hasSystemPython || file !== '/usr/bin/python3');
  });
}

/**
 * The interpreters to try, best first: the user's own choice, the one that ships with the app, then
 * those of the system. Throws when there is none, with what the user can do.
 */
export function getPythonCandidates(
  machine: Machine = thisMachine,
  filesRoot: string = APP_FILES_ROOT,
  isPython: (command: string) => boolean = runsPython,
): string[] {
  const { env, platform, exists } = machine;
  const frozenRunner = pathsOf(machine).join(
    filesRoot,
    'desktop',
    'python-runner',
    'qelt-python-runner',
    'qelt-python-runner',
  );
  const frozenRunners = [frozenRunner, `${frozenRunner}.exe`];
  const mayRun = (python: string) =>
    isPathLike(python) ? exists(python) : platform !== 'win32' || isPython(python);
  const chosen = [
    env['QELT_PYTHON_RUNNER'],
    ...(platform === 'win32' ? frozenRunners.reverse() : frozenRunners),
    env['PYTHON_BIN'],
    env['PYTHON'],
  ].filter((python): python is string => Boolean(python) && mayRun(python!));
  const candidates = new Set([...chosen, ...findSystemPythons(machine, isPython)]);
  if (candidates.size === 0) {
    throw new AppError(PYTHON_MISSING_TEXT, { httpStatus: 503, code: PYTHON_MISSING });
  }
  return [...candidates];
}

export function isPythonMissing(): boolean {
  try {
    getPythonCandidates();
    return false;
  } catch {
    return true;
  }
}
