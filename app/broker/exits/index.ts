import type { Express } from 'express';
import type { Protection } from '../protection';
import { lookAfterDisplacedExits } from './displaced-exits';
import { registerPositionExitRoute, type PositionExitOptions } from './route';

/** Closes positions in one operation, and looks after the exits that give way to it. */
export function createPositionExits(
  dependencies: Omit<PositionExitOptions, 'now'> & { protection: Protection },
) {
  const options = { ...dependencies, now: Date.now };
  let stop = () => {};
  return {
    registerRoute: (application: Express) => registerPositionExitRoute(application, options),
    start: () => void (stop = lookAfterDisplacedExits(options)),
    stop: () => stop(),
  };
}
