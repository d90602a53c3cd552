/**
 * Runs the trading API as its own process: `tsx stand-ins/alpaca/main.ts [--port N] [--seed N]
 * [--always-open]`. With the market feed's seed and `--always-open`, it has the market feed's
 * prices. Prints its address and the app's environment variables.
 */
import { runAlone } from '../run-alone';
import { startAlpacaStandIn } from './index';

await runAlone(startAlpacaStandIn, ({ url, environment }) => ({ url, environment }));
