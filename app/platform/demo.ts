/**
 * True under `npm run demo`. The demo must reach nothing but its own stand-ins and change nothing
 * else on the computer, whatever is typed or saved in it.
 */
export function isDemoRun(env: NodeJS.ProcessEnv = process.env): boolean {
  return env['NIMBREL_DEMO'] === '1';
}
