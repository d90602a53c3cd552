/** Runs before the end-to-end tests, which use the built files. */
export { buildWhenStale as setup } from '../../scripts/build-when-stale';
