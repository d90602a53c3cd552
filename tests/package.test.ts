/**
 * Runs the packaged app: all files that it reads are included, and it writes nothing into the
 * package.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { extractAll } from '@electron/asar';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addDays } from '../app/shared/calendar-dates';
import { pointAtCloud } from '../scripts/local-cloud';
import { packageApp } from '../scripts/package';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startCloudStandIn } from '../stand-ins/cloud';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { startNewsStandIn } from '../stand-ins/news';
import { startSecStandIn } from '../stand-ins/sec';
import { askCopilot } from './helpers/copilot';
import { startDesktopApp } from './helpers/desktop-app';
import { startDisplay } from './helpers/display';
import { findFreePort } from './helpers/free-port';
import { signIn } from './helpers/signed-in-page';
import { stopLater } from './helpers/stop-later';
import { testOnDisplay } from './helpers/test-tools';

const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-packed-'));
/**
 * Everything that is installed lies below this folder, apart from the package as it was built, so
 * one listing covers all that the app might change.
 */
const installed = path.join(folder, 'installed');
const archive = path.join(installed, 'app.asar');

const listFiles = (root: string) => readdirSync(root, { recursive: true, encoding: 'utf8' }).sort();
/**
 * Pairs each path with its time of change, so a file that was added, removed or rewritten makes
 * two snapshots differ. Folders are listed, too.
 */
const snapshotFiles = () =>
  listFiles(installed).map((file) => `${file} ${statSync(path.join(installed, file)).mtimeMs}`);

beforeAll(async () => {
  await packageApp({ output: folder, hasRuntime: false });
  // Plain Node can't read an archive, but treats a folder of the same path like one.
  const packed = path.join(folder, 'linux-unpacked/resources/app.asar');
  extractAll(packed, archive);
  // Files that were kept outside the archive are looked up next to it, under its name with this
  // ending, so the copy needs the same neighbour.
  await cp(`${packed}.unpacked`, `${archive}.unpacked`, { recursive: true });
  // A write into the package now fails at once. For root, whom permissions don't stop, the
  // comparison of snapshots remains.
  execFileSync('chmod', ['-R', 'a-w', installed]);
}, 600_000);

afterAll(async () => {
  // A file can't be removed from a folder without write permission, so that has to come back
  // first.
  execFileSync('chmod', ['-R', 'u+w', folder]);
  await rm(folder, { recursive: true });
});

test('the package contains the licenses, and no source, test, stand-in or key', () => {
  const files = listFiles(archive);
  // Libraries may ship their own maps and tests, so only the app's own files are checked.
  const own = files.filter((file) => !file.startsWith('node_modules'));
  const unwanted = /\.(tsx?|map|pyc|csv|pem)$|\.test\.|(^|\/)(tests?|stand-ins|\.env)(\/|$)/;
  expect(own.filter((file) => unwanted.test(file))).toEqual([]);
  expect(files).toContain('node_modules/express/LICENSE');
  expect(files).toContain('build/licenses/noto-sans-hebrew.txt');
  const licenses = readFileSync(path.join(archive, 'build/licenses/libraries.md'), 'utf8');
  // The space after the name ends it, so a heading for "react-dom" doesn't count as one for
  // "react".
  for (const name of ['react', 'heic-to', 'lightweight-charts']) {
    expect(licenses).toContain(`## ${name} `);
  }
});

testOnDisplay(
  'the packaged app serves every screen and service',
  { timeout: 300_000 },
  async () => {
    // Taken before the app starts, so that what it writes while starting counts, too.
    const before = snapshotFiles();
    const display = stopLater(await startDisplay());
    const cloud = stopLater(await startCloudStandIn());
    const feed = stopLater(await startMarketFeedStandIn({ alwaysOpen: true }));
    const sec = stopLater(await startSecStandIn({ market: feed.market }));
    const news = stopLater(await startNewsStandIn({ market: feed.market }));
    const agents = stopLater(installAgentToolStandIns());
    const app = stopLater(
      await startDesktopApp({
        main: path.join(archive, 'dist/desktop/main.js'),
        env: {
          ...display.env,
          ...pointAtCloud(cloud, { skipsOnboarding: true }),
          ...feed.environment,
          ...sec.environment,
          ...news.environment,
          ...agents.env,
          IB_PORT: String(await findFreePort()),
          // The app chooses its data folder itself, as for users.
          QELT_DATA_ROOT: '',
        },
      }),
    );

    const page = await app.join();
    await signIn(page);
    await page.getByRole('button', { name: 'Help & documentation' }).click();
    await page.getByRole('heading', { name: 'How can we help?' }).waitFor();
    const chunks = listFiles(path.join(archive, 'build/assets')).filter((file) =>
      file.endsWith('.js'),
    );
    // An empty listing would let the loop below pass without loading anything.
    expect(chunks.length).toBeGreaterThan(10);
    // Importing fails if the chunk, or anything that it imports, isn't served. The empty callback
    // keeps the page from having to return the module itself.
    for (const chunk of chunks) await page.evaluate(`import('/assets/${chunk}').then(() => {})`);

    const token = await cloud.issueIdToken();
    async function call(address: string, body?: object): Promise<unknown> {
      // Without a body this is a GET, and JSON.stringify leaves undefined as it is, so fetch gets
      // none, which it requires for a GET.
      const reply = await fetch(`${app.origin}/api/${address}`, {
        method: body ? 'POST' : 'GET',
        headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
      });
      return reply.json();
    }
    const today = new Date().toISOString().slice(0, 10);
    // On 2026-03-12 this gives 2026-03-02 to 2026-03-11. Ten days hold at least six weekdays,
    // whatever today is, and today's unfinished one is left out.
    const days = { startDate: addDays(today, -10), endDate: addDays(today, -1) };
    const { strategies } = (await call('python-strategies')) as { strategies: { id: string }[] };

    // Each of these runs a script or reads a file next to the archive.
    const requests: [address: string, body?: object][] = [
      ['positions'],
      [`strategy-backtest/historical-bars/AAPL?${new URLSearchParams(days).toString()}`],
      ['scanner/scan?limit=3'],
      ['market/overview'],
      ['research/AAPL/snapshot'],
      ['ai/research-fundamentals/AAPL'],
      ['ai/research-briefing', { symbol: 'AAPL', context: {} }],
      [`python-strategies/${strategies[0]?.id}/backtest`, { ...days, barSize: '5 mins' }],
    ];
    // One after the other, with the address as the message, so a failure names its request.
    for (const [address, body] of requests) {
      expect(await call(address, body), address).toMatchObject({ success: true });
    }
    await call('realtime-news-feed/refresh', {});
    // The reply to the refresh isn't checked, so this is what shows that news has arrived.
    expect(await call('realtime-news-feed')).toHaveProperty('items.0.title');

    const { last } = await askCopilot(app.origin, { message: 'How do I backtest a strategy?' });
    expect(last).toMatchObject({ type: 'done' });
    // Joins what all agent calls were given, since the briefing and the copilot each make their
    // own.
    const prompts = agents
      .readCalls()
      .map(({ input }) => input)
      .join('\n');
    const shipped = (file: string) => readFileSync(path.join(`${archive}.unpacked`, file), 'utf8');
    // The start of the shipped prompt is enough to recognise it in what the agent was given.
    expect(prompts).toContain(shipped('prompts/ai_research_briefing.md').slice(0, 40));
    const knowledge = JSON.parse(shipped('knowledge/features.json')) as {
      global_safety_rules: string[];
    };
    expect(prompts).toContain(knowledge.global_safety_rules[0]);

    expect(await app.closeWindow()).toBe(0);
    // Compared after the app has ended, so that writes while it closes are found as well.
    expect(snapshotFiles()).toEqual(before);
  },
);
