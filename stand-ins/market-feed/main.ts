/**
 * Runs the market as its own process: `tsx stand-ins/market-feed/main.ts [--port N] [--seed N]
 * [--always-open]`. Prints one line of JSON with its address and the app's environment variables.
 */
import { parseArgs } from 'node:util';
import { startMarketFeedStandIn } from './index';

const { values } = parseArgs({
  options: {
    port: { type: 'string' },
    seed: { type: 'string' },
    'always-open': { type: 'boolean' },
  },
});
const feed = await startMarketFeedStandIn({
  port: values.port ? Number(values.port) : undefined,
  seed: values.seed ? Number(values.seed) : undefined,
  alwaysOpen: values['always-open'],
});
console.log(JSON.stringify({ url: feed.url, environment: feed.environment }));

const end = () => void feed.stop().then(() => process.exit(0));
process.once('SIGINT', end);
process.once('SIGTERM', end);
// If started with an IPC channel, it exits with its parent, even after a crash.
process.once('disconnect', end);
