import { readIbAddress, readIbClientIds } from '../../ib-connection';
import { createLogger } from '../../platform/logger';
import { findPython } from '../../python-runtime';
import type { RealtimeStream, RealtimeStreamHandlers } from '../types';
import { readIbStreamConfig } from './config';
import { IB_STREAM_SCRIPT } from './ib';
import { createScriptStream } from './script-stream';

const logger = createLogger('MarketData', 'Stream');

/** The script retries with another client id by itself. */
const clientIdTaken = /error 326|client id is already in use|retrying with client_id/i;

let streamsStarted = 0;

/**
 * Rotates the ids, because IB keeps the id of a closed connection reserved for some seconds. Leaves out
 * those of the account's connections, which take no other.
 */
function nextClientId(): number {
  const { firstClientId, clientIdCount } = readIbStreamConfig();
  const taken = Object.values(readIbClientIds());
  const clientIds = Array.from({ length: clientIdCount }, (_, index) => firstClientId + index);
  const free = clientIds.filter((clientId) => !taken.includes(clientId));
  return free[streamsStarted++ % free.length] ?? firstClientId;
}

/** Quotes and 5-second bars from Interactive Brokers. */
export function createIbRealtimeStream(handlers: RealtimeStreamHandlers): RealtimeStream {
  return createScriptStream(
    {
      name: 'IB',
      script: IB_STREAM_SCRIPT,
      sendsBarSize: true,
      async prepare() {
        const interpreter = await findPython();
        const { host, port } = readIbAddress();
        const clientId = nextClientId();
        logger.info(`Starting IB realtime stream (client_id=${clientId})`);
        const address = ['--host', host, '--port', String(port)];
        return {
          interpreter,
          args: [...address, '--extended_hours', '--client_id', String(clientId)],
        };
      },
      onErrorOutput(text) {
        // One chunk may hold both kinds of lines if the server was busy.
        const lines = text.trim().split('\n');
        const transient = lines.filter((line) => clientIdTaken.test(line)).join('\n');
        if (transient) logger.info(`IB transient (retrying in-process): ${transient}`);
        const message = lines.filter((line) => !clientIdTaken.test(line)).join('\n');
        if (message) handlers.onError(new Error(message));
      },
    },
    handlers,
  );
}
