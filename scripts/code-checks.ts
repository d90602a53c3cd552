import type { Step } from './run-steps';

/** Each project's types apart: the page knows no Node, the server no DOM, shared code neither. */
const typeProjects = [
  '.',
  'app/shared/tsconfig.build.json',
  'app/page/tsconfig.build.json',
  'app/page',
];

const cache = 'node_modules/.cache';

/**
 * Types, lint and format. A cached lint passes over unchanged files, although the types that they
 * import may have changed: good enough while working, not for the last word.
 */
export function codeChecks({ isLintCached }: { isLintCached: boolean }): Step[] {
  const types = typeProjects.map((project, index): Step => {
    const record = `${cache}/types/${index}.tsbuildinfo`;
    return {
      title: `Types of ${project}`,
      command: ['tsc', '-p', project, '--incremental', '--tsBuildInfoFile', record],
    };
  });
  const lintCache = isLintCached ? ['--cache', '--cache-location', `${cache}/eslint/`] : [];
  return [
    ...types,
    { title: 'Lint', command: ['eslint', '.', '--max-warnings', '0', ...lintCache] },
    { title: 'Format', command: ['prettier', '--check', '--log-level', 'warn', '--cache', '.'] },
  ];
}
