/** Runs before the end-to-end tests, which start built files. */
export { buildWhenStale as setup } from '../../scripts/build-when-stale';
