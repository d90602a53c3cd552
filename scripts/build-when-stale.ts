import { existsSync, readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { findAppRoot } from '../app/platform/app-root';

const root = path.dirname(findAppRoot());
const app = path.join(root, 'app');

/** Below `app/`: made by builds and runs, or read as it is. */
const unbuilt = new Set(['build', 'dist', 'run', 'helper_lib', '__pycache__']);

function findNewest(place: string, skip: ReadonlySet<string> = new Set()): number {
  const stats = statSync(place);
  if (!stats.isDirectory()) return stats.mtimeMs;
  const times = readdirSync(place)
    .filter((name) => !skip.has(name) && !/\.(test\.tsx?|py)$/.test(name))
    .map((name) => findNewest(path.join(place, name)));
  return Math.max(0, ...times);
}

function isOlder(builtFile: string, newestSource: number): boolean {
  const file = path.join(app, builtFile);
  return !existsSync(file) || statSync(file).mtimeMs < newestSource;
}

/** Builds what is missing or older than its sources, so that nobody has to think of it. */
export async function buildWhenStale(): Promise<void> {
  const manifest = findNewest(path.join(root, 'package.json'));
  const shared = Math.max(manifest, findNewest(path.join(app, 'shared')));
  const page = Math.max(shared, findNewest(path.join(app, 'page')));
  const server = Math.max(shared, findNewest(app, new Set([...unbuilt, 'page'])));
  const isPageStale = isOlder('build/index.html', page);
  // All that is built apart: Ctrl+C may have come between them.
  const isServerStale = ['server.js', 'desktop/main.js', 'desktop/chromium-page.cjs'].some((file) =>
    isOlder(`dist/${file}`, server),
  );
  if (!isPageStale && !isServerStale) return;

  console.log('Building …');
  const { buildPage, buildServer } = await import('./build');
  await Promise.all([isPageStale && buildPage(), isServerStale && buildServer()]);
}
