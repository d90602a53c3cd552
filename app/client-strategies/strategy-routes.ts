import type { Express } from 'express';
import type {
  ClientStrategyDeleteReply,
  ClientStrategyDocument,
  ClientStrategyListReply,
  ClientStrategyReply,
  ClientStrategySyncReply,
} from '../shared/client-strategies';
import { codedText } from '../shared/coded-texts';
import { InvalidInputError, NotFoundError } from '../shared/errors';
import { isRecord, readText } from '../shared/value-readers';
import { answerWith } from './answer';
import { deleteInfographic } from './infographics/files';
import type { StrategyStore } from './strategy-store';

/** These routes require a signed-in user. */
export function registerStrategyRoutes(application: Express, store: StrategyStore): void {
  application.get(
    '/api/client-strategies',
    answerWith(async (): Promise<ClientStrategyListReply> => {
      return { success: true, strategies: await store.readAll() };
    }),
  );

  application
    .route('/api/client-strategies/:id')
    .get(
      answerWith(async ({ params }): Promise<ClientStrategyReply> => {
        const strategy = await store.find(readText(params['id']));
        if (!strategy) throw new NotFoundError(codedText('STRATEGY_MISSING'));
        return { success: true, strategy };
      }),
    )
    .put(
      answerWith(async ({ params, body }): Promise<ClientStrategyReply> => {
        if (!isRecord(body) || !body['id']) {
          throw new InvalidInputError('Strategy body with id is required.');
        }
        if (typeof (body['name'] ?? '') !== 'string') {
          throw new InvalidInputError('Strategy name must be a text.');
        }
        const strategy = body as unknown as ClientStrategyDocument;
        return { success: true, strategy: await store.save(readText(params['id']), strategy) };
      }),
    )
    .delete(
      answerWith(async ({ params }): Promise<ClientStrategyDeleteReply> => {
        const removed = await store.remove(readText(params['id']));
        return { success: true, deletedInfographic: await deleteInfographic(removed) };
      }),
    );

  application.post(
    '/api/client-strategies/sync',
    answerWith(async ({ body }): Promise<ClientStrategySyncReply> => {
      const strategies: unknown = isRecord(body) ? body['strategies'] : undefined;
      if (!Array.isArray(strategies)) throw new InvalidInputError('strategies array is required.');
      return { success: true, ...(await store.merge(strategies)) };
    }),
  );
}
