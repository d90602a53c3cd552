import type { EventChannel } from '../platform/event-channel';
import { createLogger } from '../platform/logger';
import { errorMessage } from '../shared/errors';
import type { BrokerRouter } from './router';

const logger = createLogger('BrokerPush');

/** A bracket that fills changes three orders and a position within moments. */
const GATHER_MS = 750;

/**
 * Emits the active broker's positions and then its orders to every open page, batching changes. Both
 * are of one reading, whichever has changed: pages show them together.
 */
export function createBrokerPush({
  router,
  eventChannel,
}: {
  router: BrokerRouter;
  eventChannel: EventChannel;
}) {
  let hasChanged = false;
  let isRunning = false;

  async function push(): Promise<void> {
    // No page is connected, and one that connects later fetches the state itself.
    if (eventChannel.engine.clientsCount === 0) return;
    try {
      const { account, trades } = await router.readAccount();
      eventChannel.emit('positions-updated', account);
      eventChannel.emit('daily-trades-updated', trades);
    } catch (error) {
      logger.warn('Failed to push the account:', errorMessage(error, 'unknown failure'));
    }
  }

  async function run(): Promise<void> {
    isRunning = true;
    while (hasChanged) {
      await new Promise((resolve) => void setTimeout(resolve, GATHER_MS).unref());
      hasChanged = false;
      await push();
    }
    isRunning = false;
  }

  /** Changes join the next push without delaying it. One made during a push goes with the one after. */
  function schedule(): void {
    hasChanged = true;
    if (!isRunning) void run();
  }

  return {
    schedule,
    /** Handles an unsolicited event from the IB service. */
    handleIbEvent(event: string): void {
      if (event === 'broker_update' && router.nameBroker() === 'ib') schedule();
    },
  };
}

export type BrokerPush = ReturnType<typeof createBrokerPush>;
