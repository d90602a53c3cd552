import type { Step } from './run-steps';

/** Separate type projects: the page has no Node types, the server no DOM, shared code neither. */
const typeProjects = [
  '.',
  'app/shared/tsconfig.build.json',
  'app/page/tsconfig.build.json',
  'app/page',
  'tests/random-days/page/screen',
];

const cache = 'node_modules/.cache';

/** Version 7, which is five times faster. The linter needs version 6, whose program has the same name. */
const typeChecker = 'node_modules/@typescript/native/bin/tsc';

/**
 * Types, lint and format. The lint cache skips unchanged files even if their imported types have
 * changed: good enough while working, but not for CI.
 */
export function codeChecks({ isLintCached }: { isLintCached: boolean }): Step[] {
  const types = typeProjects.map((project, index): Step => {
    const record = `${cache}/types/${index}.tsbuildinfo`;
    return {
      title: `Types of ${project}`,
      command: ['node', typeChecker, '-p', project, '--incremental', '--tsBuildInfoFile', record],
    };
  });
  const lintCache = isLintCached ? ['--cache', '--cache-location', `${cache}/eslint/`] : [];
  return [
    ...types,
    { title: 'Lint', command: ['eslint', '.', '--max-warnings', '0', ...lintCache] },
    { title: 'Format', command: ['prettier', '--check', '--log-level', 'warn', '--cache', '.'] },
  ];
}
