/** `npm test`: runs all checks in parallel. Arguments are passed to Vitest. */
import { buildProxyBypass, findPython } from '../app/python-runtime';
import { codeChecks } from './code-checks';
import { runSteps } from './run-steps';
import { prepareSystem } from './system-packages';

if (!(await prepareSystem())) process.exit(1);

// The tests start servers of their own.
Object.assign(process.env, buildProxyBypass(process.env));
const python = await findPython();
const hasPassed = await runSteps([
  { title: 'Tests', command: ['vitest', 'run', ...process.argv.slice(2)], isLive: true },
  {
    title: 'Python helpers',
    command: [python, '-m', 'unittest', 'discover', '-s', 'tests/python', '-t', '.'],
  },
  ...codeChecks({ isLintCached: false }),
]);
process.exitCode = hasPassed ? 0 : 1;
