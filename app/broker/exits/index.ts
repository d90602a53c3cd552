import type { Express } from 'express';
import type { ExitTools } from './close-position';
import { createLostStops, type LostStopsOptions } from './lost-stops';
import { registerPositionExitRoute, type PositionExitOptions } from './route';

export type PositionExitServiceOptions = Pick<PositionExitOptions, 'router' | 'push'> &
  Pick<ExitTools, 'readSignals' | 'announce'> &
  Pick<LostStopsOptions, 'missingExits'> & { now?: () => number };

/** Closes positions in one operation, and looks after the stop-losses that this cancels. */
export function createPositionExits({
  router,
  missingExits,
  now = Date.now,
  ...options
}: PositionExitServiceOptions) {
  const lostStops = createLostStops({ router, missingExits, now });
  return {
    registerRoute: (application: Express) =>
      registerPositionExitRoute(application, { router, lostStops, now, ...options }),
    start: () => lostStops.start(),
    stop: lostStops.stop,
  };
}
