/**
 * Runs the market as its own process: `tsx stand-ins/market-feed/main.ts [--port N] [--seed N]
 * [--always-open]`. Prints its address and the app's environment variables.
 */
import { runAlone } from '../run-alone';
import { startMarketFeedStandIn } from './index';

await runAlone(startMarketFeedStandIn, ({ url, environment }) => ({ url, environment }));
