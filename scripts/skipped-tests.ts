import type { Reporter, TestModule } from 'vitest/node';
import { missingForDisplay, missingForKeychain } from '../tests/helpers/missing-tools';

/** Ends a run with the names of the tests that it skipped, and why. */
export default class SkippedTests implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const skipped = modules.flatMap(({ children, relativeModuleId }) =>
      [...children.allTests('skipped')].map(
        ({ fullName }) => `  ${relativeModuleId} > ${fullName}`,
      ),
    );
    if (skipped.length === 0) return;
    const missing = [...missingForDisplay, ...missingForKeychain].join(', ');
    const reason = missing ? `since this system lacks ${missing}` : `by the tests' own conditions`;
    console.log(`Skipped, ${reason}:\n${skipped.join('\n')}\n`);
  }
}
