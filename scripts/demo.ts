/**
 * `npm run demo`: the whole app with play money and local stand-ins. It uses its own port,
 * settings, credentials and folders, so that it doesn't affect an installed Nimbrel.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { parseArgs } from 'node:util';
import { replaceFileSync } from '../app/platform/files';
import { isPort } from '../app/shared/value-readers';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startAlpacaStandIn } from '../stand-ins/alpaca';
import { startCloudStandIn } from '../stand-ins/cloud';
import { startIbGatewayStandIn } from '../stand-ins/ib-gateway';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { startNewsStandIn } from '../stand-ins/news';
import { startSecStandIn } from '../stand-ins/sec';
import { buildWhenStale } from './build-when-stale';
import { canShowWindows } from './display';
import { findElectron } from './electron-runtime';
import { pointAtCloud } from './local-cloud';
import { readArguments } from './read-arguments';
import { describePortProblem, runApp } from './run-app';

/**
 * The default port also decides the default folder: port 5030 uses `demo`, port 5031 uses
 * `demo-5031`.
 */
const DEFAULT_PORT = 5030;

const help = `npm run demo [-- OPTIONS]: the whole app with simulated money, prices and services

  --port N       the port of the app, for a second demo (default: ${DEFAULT_PORT})
  --folder PATH  where its data goes (default: app/run/demo)
  --help         prints this text`;

/**
 * A function, because `parseArgs` throws on an unknown option: this way it runs under the control
 * of `readArguments`, which also has the help text.
 */
const readOptions = () =>
  parseArgs({
    options: {
      port: { type: 'string' },
      folder: { type: 'string' },
      help: { type: 'boolean', short: 'h' },
    },
  }).values;

const options = readArguments(readOptions, help);
/**
 * Text that is no number becomes NaN here, which the next check has to refuse.
 */
const port = Number(options.port ?? DEFAULT_PORT);
if (!isPort(port)) {
  console.error('--port takes a number from 1 to 65535.');
  process.exit(1);
}
const portProblem = await describePortProblem(port, 'another demo');
if (portProblem) {
  console.error(`${portProblem}\nTo use another port: npm run demo -- --port ${port + 1}`);
  process.exit(1);
}
// Two demos would overwrite each other's data.
const ownFolder = port === DEFAULT_PORT ? 'demo' : `demo-${port}`;
/**
 * A relative `--folder` counts from the current folder, but the default is found from this
 * script's own place.
 */
const folder = path.resolve(
  options.folder ?? path.join(import.meta.dirname, '../app/run', ownFolder),
);
/** Enough symbols to see a market move, including two pairs that trade at any hour. */
const firstWatchlist = [
  'SPY',
  'QQQ',
  'AAPL',
  'AMD',
  'META',
  'MSFT',
  'NVDA',
  'TSLA',
  'BTC-USD',
  'ETH-USD',
];
const [cloud, feed, gateway] = await Promise.all([
  startCloudStandIn({ folder: path.join(folder, 'cloud') }),
  startMarketFeedStandIn({ alwaysOpen: true }),
  startIbGatewayStandIn({ alwaysOpen: true }),
  buildWhenStale(),
]);
const alpaca = await startAlpacaStandIn({ market: feed.market });
/**
 * `signsInByItself` is true only on Linux without a responding display; elsewhere `canShowWindows`
 * returns true at once.
 */
const news = await startNewsStandIn({
  market: feed.market,
  signsInByItself: !(await canShowWindows(process.env)),
});
const sec = await startSecStandIn({ market: feed.market });
const agentTools = installAgentToolStandIns();

// Any broker can be chosen, because each of them has a stand-in.
const settingsFile = path.join(folder, 'settings.env');
const projectFile = path.join(folder, 'project.env');
// Written only if missing, so that a later demo in the same folder keeps what an earlier one left
// there.
for (const file of [settingsFile, projectFile]) {
  if (!existsSync(file)) replaceFileSync(file, 'BROKER_PROFILE=simulation\n');
}

// Later entries win: the demo's own values come after `process.env`, so a variable set in the
// shell can't replace them. Setting `process.exitCode` rather than calling `process.exit` lets the
// cleanup below still run.
process.exitCode = await runApp({
  env: {
    ...process.env,
    ...pointAtCloud(cloud, { firstWatchlist, skipsOnboarding: true }),
    ...feed.environment,
    ...alpaca.environment,
    ...sec.environment,
    ...news.environment,
    ...agentTools.env,
    NIMBREL_DEMO: '1',
    QELT_SETTINGS_FILE: settingsFile,
    QELT_ENV_FILE: projectFile,
    QELT_DATA_ROOT: folder,
    QELT_USER_DATA_DIR: path.join(folder, 'user'),
    NIMBREL_CREDENTIAL_SERVICE: 'Nimbrel demo',
    BROKER_PROFILE: '',
    IB_TRADING_MODE: 'paper',
    IB_HOST: '127.0.0.1',
    IB_PORT: String(gateway.port),
  },
  port,
  // Only looks for an installed runtime; unlike `getElectron`, it never downloads one.
  getElectron: async () => findElectron(),
  readyText: `To see the first-run wizard, open http://127.0.0.1:${port}/?onboarding=fresh in any browser.`,
});
agentTools.stop();
// Needed for the script to end: servers that still listen would keep Node running after the app
// has closed.
await Promise.all([
  cloud.stop(),
  feed.stop(),
  alpaca.stop(),
  sec.stop(),
  news.stop(),
  gateway.stop(),
]);
