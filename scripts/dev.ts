/** The page with hot reload on port 3020, against the API server on 5020, restarted on changes. */
import { spawn } from 'node:child_process';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { createServer } from 'vite';

const root = path.resolve(import.meta.dirname, '..');

const page = await createServer({ configFile: path.join(root, 'vite.config.ts') });
await page.listen();

const apiServer = spawn(
  process.execPath,
  [fileURLToPath(import.meta.resolve('tsx/cli')), 'watch', 'app/server.ts'],
  {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    // What a run writes stays out of what ships.
    env: { QELT_DATA_ROOT: path.join(root, 'app/run'), ...process.env, PORT: '5020' },
  },
);

async function stop(): Promise<void> {
  apiServer.kill();
  await page.close();
}

apiServer.once('exit', () => void page.close());
process.once('SIGINT', () => void stop());
process.once('SIGTERM', () => void stop());

page.printUrls();
console.log('  ➜  Components: http://127.0.0.1:3020/kit.html');
