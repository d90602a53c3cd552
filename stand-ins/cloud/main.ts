/**
 * Runs the cloud as its own process: `tsx stand-ins/cloud/main.ts [--port N] [--folder PATH]`.
 * Prints its configuration, without the private key.
 */
import { runAlone } from '../run-alone';
import { startCloudStandIn } from './index';

await runAlone(startCloudStandIn, (cloud) => ({ ...cloud, serviceAccount: undefined }));
