/**
 * Runs the Gateway as its own process: `tsx stand-ins/ib-gateway/main.ts [--port N]
 * [--always-open]`.
 */
import { parseArgs } from 'node:util';
import { startIbGatewayStandIn } from './index';

const { values } = parseArgs({
  options: { port: { type: 'string' }, 'always-open': { type: 'boolean' } },
});
const gateway = await startIbGatewayStandIn({
  port: values.port ? Number(values.port) : undefined,
  alwaysOpen: values['always-open'],
});
// Prints its address as one line of JSON.
console.log(JSON.stringify({ port: gateway.port }));

const end = () => void gateway.stop().then(() => process.exit(0));
process.once('SIGINT', end);
process.once('SIGTERM', end);
// If started with an IPC channel, it exits with its parent, even after a crash.
process.once('disconnect', end);
