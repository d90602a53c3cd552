/*
 * Rebuilds the page and the server only when an output is missing or older than the newest file it
 * depends on. Modification times decide, so a changed `package.json` or shared file makes both
 * stale.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { findAppRoot } from '../app/platform/app-root';

const root = path.dirname(findAppRoot());
const app = path.join(root, 'app');

/** Folders in `app/` that are generated or used without a build. */
const unbuilt = new Set(['build', 'dist', 'run', 'helper_lib', '__pycache__']);

/**
 * `skip` isn't passed down, so it applies only to names directly in `place`; test and Python files
 * are left out at every depth.
 */
function findNewest(place: string, skip: ReadonlySet<string> = new Set()): number {
  const stats = statSync(place);
  if (!stats.isDirectory()) return stats.mtimeMs;
  const times = readdirSync(place)
    .filter((name) => !skip.has(name) && !/\.(test\.tsx?|pyc?)$/.test(name))
    .map((name) => findNewest(path.join(place, name)));
  // The 0 keeps an empty folder from giving `-Infinity`.
  return Math.max(0, ...times);
}

function isOlder(builtFile: string, newestSource: number): boolean {
  const file = path.join(app, builtFile);
  return !existsSync(file) || statSync(file).mtimeMs < newestSource;
}

/** Builds whatever is missing or older than its sources. */
export async function buildWhenStale(): Promise<void> {
  const manifest = findNewest(path.join(root, 'package.json'));
  const shared = Math.max(manifest, findNewest(path.join(app, 'shared')));
  const page = Math.max(shared, findNewest(path.join(app, 'page')));
  const server = Math.max(shared, findNewest(app, new Set([...unbuilt, 'page'])));
  const isPageStale = isOlder('build/index.html', page);
  // Each separate output, because Ctrl+C may have interrupted a build.
  const isServerStale = ['server.js', 'desktop/main.js', 'desktop/chromium-page.cjs'].some((file) =>
    isOlder(`dist/${file}`, server),
  );
  if (!isPageStale && !isServerStale) return;

  console.log('Building …');
  // Loaded only here, so that a start with fresh output doesn't wait for Vite and esbuild to load.
  const { buildPage, buildServer } = await import('./build');
  await Promise.all([isPageStale && buildPage(), isServerStale && buildServer()]);
}
