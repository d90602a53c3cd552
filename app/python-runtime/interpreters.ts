import { isPathLike, pathsOf, thisMachine, type Machine } from '../platform/search-path';
import { APP_FILES_ROOT } from './folders';

/** The interpreters to try, best first: those found on disk, then the bare names. */
export function getPythonCandidates(
  machine: Machine = thisMachine,
  filesRoot: string = APP_FILES_ROOT,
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
  const candidates = [
    env['QELT_PYTHON_RUNNER'],
    ...(platform === 'win32' ? frozenRunners.reverse() : frozenRunners),
    env['PYTHON_BIN'],
    env['PYTHON'],
    '/opt/homebrew/bin/python3.14',
    '/opt/homebrew/bin/python3',
    '/usr/local/bin/python3',
    '/usr/bin/python3',
    'python3',
    'python',
  ].filter((candidate): candidate is string => Boolean(candidate));
  return [...new Set(candidates)].filter(
    (candidate) => !isPathLike(candidate) || exists(candidate),
  );
}
