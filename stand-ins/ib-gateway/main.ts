/** The Gateway as a process of its own: `tsx stand-ins/ib-gateway/main.ts [--port N] [--always-open]`. */
import { parseArgs } from 'node:util';
import { startIbGatewayStandIn } from './index';

const { values } = parseArgs({
  options: { port: { type: 'string' }, 'always-open': { type: 'boolean' } },
});
const gateway = await startIbGatewayStandIn({
  port: values.port ? Number(values.port) : undefined,
  alwaysOpen: values['always-open'],
});
// One line of JSON for whoever starts it.
console.log(JSON.stringify({ port: gateway.port }));

const end = () => void gateway.stop().then(() => process.exit(0));
process.once('SIGINT', end);
process.once('SIGTERM', end);
// Started with a channel, it ends with its parent, however that ended.
process.once('disconnect', end);
