import type { Protection } from '../protection';
import type { BrokerRouter } from '../router';
import { restoreDisplacedExits } from './displaced-exits';
import { createExitFitter } from './fit-exits';

const LOOK_EVERY_MS = 5_000;

export interface ExitServices {
  router: BrokerRouter;
  protection: Protection;
  now?: () => number;
}

/** Keeps the resting exits right while nobody asks for one, until it is stopped. */
export function lookAfterExits(services: ExitServices): () => void {
  const fitExits = createExitFitter(services);
  let timer: NodeJS.Timeout | undefined;

  async function look(): Promise<void> {
    await restoreDisplacedExits(services);
    await fitExits();
  }
  function lookLater(): void {
    timer = setTimeout(() => void look().finally(lookLater), LOOK_EVERY_MS).unref();
  }
  lookLater();
  return () => clearTimeout(timer);
}
