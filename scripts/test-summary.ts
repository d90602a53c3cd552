import type { Reporter, TestModule, Vitest } from 'vitest/node';
import { missingForDisplay, missingForKeychain } from '../tests/helpers/missing-tools';

function listSkipped(modules: readonly TestModule[]): void {
  const skipped = modules.flatMap(({ children, relativeModuleId }) =>
    [...children.allTests('skipped')]
      // Others only count as skipped because the set-up of their file has failed.
      .filter(({ options }) => options.mode === 'skip')
      .map(({ fullName }) => `  ${relativeModuleId} > ${fullName}`),
  );
  if (skipped.length === 0) return;
  const missing = [...missingForDisplay, ...missingForKeychain].join(', ');
  const reason = missing ? `since this system lacks ${missing}` : `by the tests' own conditions`;
  console.log(`Skipped, ${reason}:\n${skipped.join('\n')}\n`);
}

/** Ends a run with the skipped tests and their reasons, and with how to repeat only what failed. */
export default class TestSummary implements Reporter {
  private vitest?: Vitest;

  onInit(vitest: Vitest): void {
    this.vitest = vitest;
  }

  onTestRunEnd(modules: readonly TestModule[]): void {
    // With a name filter, all other tests are skipped on purpose.
    if (!this.vitest?.config.testNamePattern) listSkipped(modules);
    const failed = modules
      .filter((module) => !module.ok())
      .map((module) => module.relativeModuleId);
    if (failed.length === 0 || failed.length === modules.length) return;
    console.log(`To repeat the failed files:\n  npx vitest run ${failed.join(' ')}\n`);
  }
}
