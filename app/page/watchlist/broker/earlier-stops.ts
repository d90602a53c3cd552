import type { MissingExit } from '../../../shared/broker-records';
import { sideOf } from '../../../shared/exit-cover';

/**
 * Returns the orders that set lost stop-losses again, as far as their triggers are known. The ticket trades
 * no other instruments.
 */
export const listEarlierStops = (exits: readonly MissingExit[]) =>
  exits
    .filter(({ instrument }) => !instrument)
    .flatMap(({ symbol, action, earlierStops }) =>
      earlierStops.map((stop) => ({
        ...{ symbol, side: sideOf({ action }), orderType: 'stop' as const },
        ...stop,
      })),
    );
