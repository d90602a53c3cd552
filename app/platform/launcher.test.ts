/*
 * Starts a real child process with an IPC channel and checks that `END_MESSAGE` makes it run its
 * own SIGTERM handler.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { END_MESSAGE } from './launcher';

test('a message from the launcher ends the app like a signal', async () => {
  const launcher = JSON.stringify(new URL('launcher.ts', import.meta.url));
  // Code 7 shows that the handler ran. The timer keeps the child alive meanwhile, as its
  // unreferenced channel doesn't.
  const code = `
    import { endWithLauncher } from ${launcher};
    process.on('SIGTERM', () => process.exit(7));
    endWithLauncher();
    setTimeout(() => {}, 60_000);`;
  const app = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '--eval', code], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  app.send(END_MESSAGE);
  expect(await once(app, 'exit')).toEqual([7, null]);
});
