import { buildWhenStale } from '../../scripts/build-when-stale';

/** Runs before the end-to-end tests, which use the built files. */
export async function setup(): Promise<void> {
  const { NODE_ENV } = process.env;
  // Vitest's own would build the page for development: larger, and slower in every test.
  process.env['NODE_ENV'] = 'production';
  await buildWhenStale();
  process.env['NODE_ENV'] = NODE_ENV;
}
