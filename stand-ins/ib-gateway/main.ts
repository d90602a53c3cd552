/**
 * Runs the Gateway as its own process: `tsx stand-ins/ib-gateway/main.ts [--port N]
 * [--always-open]`. Prints its port.
 */
import { runAlone } from '../run-alone';
import { startIbGatewayStandIn } from './index';

await runAlone(startIbGatewayStandIn, ({ port }) => ({ port }));
