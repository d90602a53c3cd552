import type { Express } from 'express';
import { createLogger } from '../../../platform/logger';
import { sendFailure } from '../../../platform/send-failure';
import { InvalidInputError, toApiErrorReply } from '../../../shared/errors';
import { readRecord, readText } from '../../../shared/value-readers';
import type { BrokerRouter } from '../../router';
import type { BrokerConfig } from '../../types';
import type { SimulationBrokerProvider } from './provider';

const logger = createLogger('SimulationBroker');
const MAX_REASON = 80;

interface SimulationRoute {
  method: 'get' | 'post';
  path: string;
  call: (
    account: SimulationBrokerProvider,
    config: BrokerConfig,
    request: { body: unknown; query: Record<string, unknown> },
  ) => Promise<object>;
  /** The status and message returned, and the title logged, for an error without its own. */
  status: 400 | 500;
  message: string;
  title: string;
  /** Empty lists added to a failure reply, for callers that read only those. */
  nothing?: object;
}

const readReason = (body: unknown) =>
  readText(readRecord(body)['reason']).trim().slice(0, MAX_REASON) || 'manual_reset';

const routes: SimulationRoute[] = [
  {
    method: 'post',
    path: 'reset',
    call: (account, config, { body }) => account.reset(config, readReason(body)),
    status: 500,
    message: 'Failed to reset simulation broker.',
    title: 'Reset failed:',
  },
  {
    method: 'post',
    path: 'import-portfolio',
    call: (account, config, { body }) => account.importPortfolio(body, config),
    status: 400,
    message: 'Failed to import portfolio into simulation broker.',
    title: 'Portfolio import failed:',
  },
  {
    method: 'post',
    path: 'remove-positions',
    call: (account, config, { body }) => account.removePositions(body, config),
    status: 400,
    message: 'Failed to remove positions from simulation broker.',
    title: 'Portfolio removal failed:',
  },
  {
    method: 'post',
    path: 'set-cash',
    call: (account, config, { body }) => account.setCashBalance(body, config),
    status: 400,
    message: 'Failed to update simulation cash balance.',
    title: 'Cash update failed:',
  },
  {
    method: 'get',
    path: 'state',
    call: (account, config) => account.getState(config),
    status: 500,
    message: 'Failed to load simulation broker state.',
    title: 'State failed:',
  },
  {
    method: 'get',
    path: 'history',
    call: (account, config, { query }) => account.getHistory(query, config),
    status: 500,
    message: 'Failed to load simulation broker history.',
    title: 'History failed:',
    nothing: { trades: [] },
  },
];

/** Routes for what only the simulation can do. They work whichever broker is active. */
export function registerSimulationRoutes(application: Express, router: BrokerRouter): void {
  for (const { method, path, call, status, message, title, nothing } of routes) {
    application[method](`/api/simulation-broker/${path}`, async (request, reply) => {
      try {
        reply.json(await router.useSimulation((account, config) => call(account, config, request)));
      } catch (error) {
        const body = { ...toApiErrorReply(error, message), ...nothing };
        const isInvalid = error instanceof InvalidInputError;
        sendFailure(reply, error, { logger, title, status: isInvalid ? 400 : status, body });
      }
    });
  }
}
