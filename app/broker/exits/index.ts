import type { Express } from 'express';
import type { Protection } from '../protection';
import { lookAfterDisplacedExits } from './displaced-exits';
import { registerPositionExitRoute, type PositionExitOptions } from './route';

export interface PositionExitServiceOptions extends Omit<PositionExitOptions, 'now'> {
  protection: Protection;
  now?: () => number;
}

/** Closes positions in one operation, and looks after the exits that give way to it. */
export function createPositionExits({ now = Date.now, ...options }: PositionExitServiceOptions) {
  let stop = () => {};
  return {
    registerRoute: (application: Express) =>
      registerPositionExitRoute(application, { now, ...options }),
    start: () => void (stop = lookAfterDisplacedExits({ now, ...options })),
    stop: () => stop(),
  };
}
