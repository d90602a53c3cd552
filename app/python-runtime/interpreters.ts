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

/** `python3` comes last: it is usually the alias that opens the Microsoft Store. */
const windowsCommands = ['py', 'python', 'python3'];

/**
 * Apple's developer tools contain the Python behind `/usr/bin/python3`. Without either folder, that
 * command only offers to install them.
 */
const macDeveloperTools = ['/Library/Developer/CommandLineTools', '/Applications/Xcode.app'];

/** How long a failed command is skipped before it is tried again, in case Python was installed. */
const RETRY_MS = 10_000;
const triedCommands = new Map<string, { runs: boolean; triedAt: number }>();

/** Whether it is new enough. On Windows, a command may also only offer to install Python. */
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

/** The interpreters installed on this computer. */
export function findSystemPythons(
  machine: Machine = thisMachine,
  isPython: (command: string) => boolean = runsPython,
): string[] {
  const { platform, exists } = machine;
  if (platform === 'win32') {
    const installed = getWindowsPythonFolders(machine)
      .map((folder) => pathsOf(machine).join(folder, 'python.exe'))
      .filter((python) => exists(python) && isPython(python));
    return installed.length > 0 ? installed : windowsCommands.filter(isPython);
  }
  const hasSystemPython = platform !== 'darwin' || macDeveloperTools.some(exists);
  return posixPythons.filter((python) => {
    const file = resolveExistingCommand(python, machine);
    return file && (hasSystemPython || file !== '/usr/bin/python3') && isPython(python);
  });
}

/**
 * The interpreters to try, best first: the user's choice, the one bundled with the app, then
 * installed ones. Throws with instructions for the user if there is none.
 */
export function getPythonCandidates(
  machine: Machine = thisMachine,
  filesRoot: string = APP_FILES_ROOT,
  isPython: (command: string) => boolean = runsPython,
): string[] {
  const { env, platform, exists } = machine;
  const mayRun = (python: string | undefined): python is string =>
    Boolean(python) && (!isPathLike(python!) || exists(python!));
  const frozenRunner = pathsOf(machine).join(
    filesRoot,
    'desktop',
    'python-runner',
    'qelt-python-runner',
    'qelt-python-runner',
  );
  const frozenRunners = [frozenRunner, `${frozenRunner}.exe`];
  const chosen = [
    env['QELT_PYTHON_RUNNER'],
    ...(platform === 'win32' ? frozenRunners.reverse() : frozenRunners),
  ].filter(mayRun);
  const ofUser = [env['PYTHON_BIN'], env['PYTHON']].filter(mayRun).filter(isPython);
  const candidates = new Set([...chosen, ...ofUser, ...findSystemPythons(machine, isPython)]);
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
