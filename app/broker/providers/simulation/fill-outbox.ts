import { createLogger } from '../../../platform/logger';
import { errorMessage } from '../../../shared/errors';
import type { SimulationExecution } from './state';
import type { SimulationStores } from './stores';

const logger = createLogger('SimulationBroker');

/**
 * Sends fills to the trade store, which the history and the performance reports read. The account
 * keeps them until they are there, so a failure only delays them: they are retried with the next
 * fill, and all fills that the account has are sent again after each start of the app.
 */
export class FillOutbox {
  private waiting: SimulationExecution[] = [];
  private lastNoted: SimulationExecution | undefined;

  constructor(private readonly stores: Pick<SimulationStores, 'saveFills'>) {}

  /** Queues the fills added since the last call, or since the epoch began. */
  note(executions: SimulationExecution[]): void {
    const known = this.lastNoted ? executions.lastIndexOf(this.lastNoted) + 1 : 0;
    if (known === executions.length) return;
    this.waiting = [...this.waiting, ...executions.slice(known)];
    this.lastNoted = executions.at(-1);
  }

  /** Whether the trade store has all fills. */
  isEmpty(): boolean {
    return this.waiting.length === 0;
  }

  async send(): Promise<void> {
    if (this.waiting.length === 0) return;
    try {
      await this.stores.saveFills(this.waiting);
      this.waiting = [];
    } catch (error) {
      const reason = errorMessage(error, 'unknown reason');
      logger.warn('Fills will reach the trade store later:', reason);
    }
  }
}
