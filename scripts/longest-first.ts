import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** They take a minute or more. Started last, one of them would run on alone. */
const longest = [
  'tests/accessibility.test.ts',
  'tests/first-run.test.ts',
  'tests/trading-day.test.ts',
];

/** Vitest starts the largest files first, unless a cache tells how long each takes. */
export default class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) =>
      longest.some((file) => moduleId.endsWith(file));
    const sorted = await super.sort(files);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}
