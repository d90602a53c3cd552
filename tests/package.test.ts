/** The app runs from its package: nothing that it reads is missing there. */
import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { extractAll } from '@electron/asar';
import { expect, test } from 'vitest';
import { pointAtCloud } from '../scripts/local-cloud';
import { packageApp } from '../scripts/package';
import { startCloudStandIn } from '../stand-ins/cloud';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { startDesktopApp } from './helpers/desktop-app';
import { startDisplay } from './helpers/display';

test('the packed app signs in, trades and draws prices', { timeout: 180_000 }, async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-packed-'));
  await packageApp({ output: folder, hasRuntime: false });
  // Plain Node can't read an archive, but a folder of the same name and place is treated like one.
  const packed = path.join(folder, 'linux-unpacked/resources/app.asar');
  const archive = path.join(folder, 'app.asar');
  extractAll(packed, archive);
  await cp(`${packed}.unpacked`, `${archive}.unpacked`, { recursive: true });

  const [display, cloud, feed] = await Promise.all([
    startDisplay(),
    startCloudStandIn(),
    startMarketFeedStandIn({ alwaysOpen: true }),
  ]);
  const app = await startDesktopApp({
    main: path.join(archive, 'dist/desktop/main.js'),
    env: { ...display.env, ...pointAtCloud(cloud, { skipsOnboarding: true }), ...feed.environment },
  });
  try {
    const page = await app.join();
    await page.getByRole('button', { name: 'Continue with Google' }).click();
    await page.getByRole('navigation').waitFor();

    const headers = { Authorization: `Bearer ${await cloud.issueIdToken()}` };
    const read = async (address: string) =>
      (await fetch(`${app.origin}${address}`, { headers })).json();
    // Both are answered by scripts that Python reads from beside the archive.
    expect(await read('/api/positions')).toMatchObject({ success: true });
    const [startDate, endDate] = [10, 1].map((days) => {
      return new Date(Date.now() - days * 86_400_000).toISOString().slice(0, 10);
    });
    const days = `barSize=1%20day&startDate=${startDate}&endDate=${endDate}`;
    const bars = `/api/strategy-backtest/historical-bars?symbol=AAPL&provider=yf&${days}`;
    expect(await read(bars)).toMatchObject({ success: true });
    expect(await app.closeWindow()).toBe(0);
  } finally {
    await app.stop();
    await Promise.all([display.stop(), cloud.stop(), feed.stop()]);
    await rm(folder, { recursive: true });
  }
});
