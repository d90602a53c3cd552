/** `npm test`: runs all checks in parallel. Arguments are passed to Vitest. */
import { getPythonCandidates } from '../app/python-runtime';
import { codeChecks } from './code-checks';
import { runSteps } from './run-steps';
import { prepareSystem } from './system-packages';

if (!prepareSystem()) process.exit(1);

const python = getPythonCandidates()[0]!;
const hasPassed = await runSteps([
  { title: 'Tests', command: ['vitest', 'run', ...process.argv.slice(2)], isLive: true },
  {
    title: 'Python helpers',
    command: [python, '-m', 'unittest', 'discover', '-s', 'tests/python', '-t', '.'],
  },
  ...codeChecks({ isLintCached: false }),
]);
process.exitCode = hasPassed ? 0 : 1;
