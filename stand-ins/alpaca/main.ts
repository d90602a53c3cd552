/**
 * The trading API as a process of its own:
 * `tsx stand-ins/alpaca/main.ts [--port N] [--seed N] [--always-open]`.
 * With the market feed's seed and `--always-open` it has the market feed's prices. It prints one
 * line of JSON with its address and the environment that points the app at it.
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
// Started with a channel, it ends with its parent, however that ended.
process.once('disconnect', end);
