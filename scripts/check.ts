/** `npm run check`: what to run after each small change. */
import { codeChecks } from './code-checks';
import { runSteps } from './run-steps';

process.exitCode = (await runSteps(codeChecks({ isLintCached: true }))) ? 0 : 1;
