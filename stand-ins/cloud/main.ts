/** Runs the cloud as its own process: `tsx stand-ins/cloud/main.ts [--port N] [--folder PATH]`. */
import { parseArgs } from 'node:util';
import { startCloudStandIn } from './index';

const { values } = parseArgs({
  options: { port: { type: 'string' }, folder: { type: 'string' } },
});
const cloud = await startCloudStandIn({
  port: values.port ? Number(values.port) : undefined,
  folder: values.folder,
});
// Prints its configuration as one line of JSON, without the private key.
console.log(JSON.stringify({ ...cloud, serviceAccount: undefined }));

const end = () => void cloud.stop().then(() => process.exit(0));
process.once('SIGINT', end);
process.once('SIGTERM', end);
// If started with an IPC channel, it exits with its parent, even after a crash.
process.once('disconnect', end);
