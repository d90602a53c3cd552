import type { Reporter, TestModule, Vitest } from 'vitest/node';
import { missingForDisplay, missingForKeychain } from '../tests/helpers/missing-tools';

/** Lists the skipped tests with their reasons at the end of a run. */
export default class SkippedTests implements Reporter {
  private vitest?: Vitest;

  onInit(vitest: Vitest): void {
    this.vitest = vitest;
  }

  onTestRunEnd(modules: readonly TestModule[]): void {
    // With a name filter, all other tests are skipped on purpose.
    if (this.vitest?.config.testNamePattern) return;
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
}
