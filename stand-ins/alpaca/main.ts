/**
 * Runs the trading API as its own process: `tsx stand-ins/alpaca/main.ts [--port N] [--seed N]
 * [--always-open]`. With the market feed's seed and `--always-open`, it has the market feed's
 * prices. Prints one line of JSON with its address and the app's environment variables.
 */
import { parseArgs } from 'node:util';
import { startAlpacaStandIn } from './index';

const { values } = parseArgs({
  options: {
    port: { type: 'string' },
    seed: { type: 'string' },
    'always-open': { type: 'boolean' },
  },
});
const alpaca = await startAlpacaStandIn({
  port: values.port ? Number(values.port) : undefined,
  seed: values.seed ? Number(values.seed) : undefined,
  alwaysOpen: values['always-open'],
});
console.log(JSON.stringify({ url: alpaca.url, environment: alpaca.environment }));

const end = () => void alpaca.stop().then(() => process.exit(0));
process.once('SIGINT', end);
process.once('SIGTERM', end);
// If started with an IPC channel, it exits with its parent, even after a crash.
process.once('disconnect', end);
