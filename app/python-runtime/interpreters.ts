import {
  buildDesktopPath,
  getWindowsPythonFolders,
  pathsOf,
  resolveExistingCommand,
  thisMachine,
  type Machine,
} from '../platform/search-path';
import { runToCompletion } from '../platform/run-to-completion';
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

/** In order, best first. They may be too old, or only offer to install Python. */
export function listInstalledPythons(machine: Machine = thisMachine): string[] {
  const { platform, exists } = machine;
  if (platform === 'win32') {
    const installed = getWindowsPythonFolders(machine).map((folder) =>
      pathsOf(machine).join(folder, 'python.exe'),
    );
    return [...installed.filter(exists), ...windowsCommands];
  }
  const hasSystemPython = platform !== 'darwin' || macDeveloperTools.some(exists);
  return posixPythons.filter((python) => {
    const file = resolveExistingCommand(python, machine);
    return file && (hasSystemPython || file !== '/usr/bin/python3');
  });
}

/** Whether each command runs Python 3.9 or newer. A version manager's takes up to a second. */
const answers = new Map<string, Promise<boolean>>();

function runsPython(command: string): Promise<boolean> {
  const answer =
    answers.get(command) ??
    runToCompletion(command, ['-c', 'import sys; sys.exit(sys.version_info < (3, 9))'], {
      env: { ...process.env, PATH: buildDesktopPath() },
      timeoutMs: 10_000,
    }).then(
      ({ exitCode }) => exitCode === 0,
      () => false,
    );
  answers.set(command, answer);
  return answer;
}

/** Interpreters to try, in order. */
export type Interpreters = AsyncIterable<string> | Iterable<string>;

/**
 * The interpreters to try, best first: the user's choice, the one bundled with the app, then
 * installed ones. None is tested before the caller asks for it. Throws with instructions for the
 * user if there is none.
 */
export async function* getPythonCandidates(
  machine: Machine = thisMachine,
  filesRoot: string = APP_FILES_ROOT,
  isPython: (command: string) => boolean | Promise<boolean> = runsPython,
): AsyncGenerator<string, void, void> {
  const { env, platform } = machine;
  const findAll = (commands: (string | undefined)[]) =>
    commands.flatMap((command = '') => (resolveExistingCommand(command, machine) ? command : []));
  const frozenRunner = pathsOf(machine).join(
    filesRoot,
    'desktop',
    'python-runner',
    'qelt-python-runner',
    platform === 'win32' ? 'qelt-python-runner.exe' : 'qelt-python-runner',
  );
  /** Used without a test. */
  const trusted = findAll([env['QELT_PYTHON_RUNNER'], frozenRunner]);
  const chosen = findAll([env['PYTHON_BIN'], env['PYTHON']]);
  let isMissing = true;
  for (const python of new Set([...trusted, ...chosen, ...listInstalledPythons(machine)])) {
    if (!trusted.includes(python) && !(await isPython(python))) continue;
    isMissing = false;
    yield python;
  }
  if (!isMissing) return;
  // The user may install it while the app runs.
  answers.clear();
  throw new AppError(PYTHON_MISSING_TEXT, { httpStatus: 503, code: PYTHON_MISSING });
}

/** The first of `getPythonCandidates`. */
export async function findPython(): Promise<string> {
  const { value } = await getPythonCandidates().next();
  return value as string;
}

export function isPythonMissing(): Promise<boolean> {
  return findPython().then(
    () => false,
    () => true,
  );
}
