/*
 * Serves the connection status and a manual reconnect. The status route only reads the shared
 * state and combines it with whether a port is set; the reconnect route stops the service, then
 * has the caches reloaded. Neither route waits for a new connection: the next command starts the
 * service again.
 */
import type { Express } from 'express';
import { isIbPortSet } from './config';
import { createLogger } from '../platform/logger';
import { sendFailure } from '../platform/send-failure';
import { toApiErrorReply } from '../shared/errors';
import type { IbReconnectReply, IbStatusReply } from '../shared/ib-status';
import type { IbConnection } from './connection';

const logger = createLogger('IB Connection');
const NOT_CONFIGURED = 'IB_PORT is not configured';

/**
 * Builds both halves of the reply from one reading of the state, so they can't disagree about the
 * error or its time.
 */
function describe(ib: Pick<IbConnection, 'getStatus'>): IbStatusReply {
  const { available, status, error, errorAt } = ib.getStatus();
  const isConfigured = isIbPortSet();
  // The state starts as available before anything was tried, so availability counts as connected
  // only if a port is set.
  const connected = isConfigured && available;
  // A missing port takes precedence over a recorded error, and the text names the use that needs
  // it.
  const explain = (use: string) => (isConfigured ? error : `IB_PORT is required for ${use}.`);
  return {
    success: true,
    ibApi: {
      connected,
      status: isConfigured ? (available ? 'OK' : 'Disconnected from IB') : NOT_CONFIGURED,
      error: explain('broker/account APIs'),
      errorAt,
    },
    marketData: {
      provider: 'ib',
      connected,
      status: isConfigured ? status : NOT_CONFIGURED,
      routed: available ? 'eligible' : 'skipped',
      error: explain('IB market data'),
      errorAt,
    },
    timestamp: new Date().toISOString(),
  };
}

export interface IbConnectionRouteOptions {
  ib: Pick<IbConnection, 'getStatus' | 'resetIBPersistentService'>;
  /** Makes services that cache settings reload them. */
  refreshRuntime: () => void;
}

export function registerIbConnectionRoutes(
  application: Express,
  { ib, refreshRuntime }: IbConnectionRouteOptions,
): void {
  application.get('/api/ib-status', (_request, reply) => {
    reply.json(describe(ib));
  });

  /** Called after IB Gateway was restarted. */
  application.post('/api/ib-connection/reconnect', (_request, reply) => {
    try {
      // Comes before the refresh, so that commands still pending on the old service are rejected
      // first. It also clears the recorded error.
      ib.resetIBPersistentService('IB Gateway launch/restart requested from Watchlist.');
      refreshRuntime();
      const answer: IbReconnectReply = {
        success: true,
        message: 'IB connection runtime reset.',
        timestamp: new Date().toISOString(),
      };
      reply.json(answer);
    } catch (error) {
      // Catches a failure of either step. If the refresh throws, the service has already been
      // stopped and isn't brought back here.
      sendFailure(reply, error, {
        logger,
        title: 'Failed to reset runtime:',
        body: toApiErrorReply(error, 'Failed to reset IB connection runtime.'),
      });
    }
  });
}
