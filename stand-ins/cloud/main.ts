/** The cloud as a process of its own: `tsx stand-ins/cloud/main.ts [--port N] [--folder PATH]`. */
import { parseArgs } from 'node:util';
import { startCloudStandIn } from './index';

const { values } = parseArgs({
  options: { port: { type: 'string' }, folder: { type: 'string' } },
});
const cloud = await startCloudStandIn({
  port: values.port ? Number(values.port) : undefined,
  folder: values.folder,
});
// One line of JSON for whoever starts it; the private key stays out of it.
console.log(JSON.stringify({ ...cloud, serviceAccount: undefined }));

const end = () => void cloud.stop().then(() => process.exit(0));
process.once('SIGINT', end);
process.once('SIGTERM', end);
// Started with a channel, it ends with its parent, however that ended.
process.once('disconnect', end);
