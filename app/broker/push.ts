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
  let isPending = false;
  let timer: NodeJS.Timeout | null = null;
  let isReading = false;

  async function push(): Promise<void> {
    isPending = false;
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

  async function pushOnce(): Promise<void> {
    timer = null;
    isReading = true;
    await push();
    isReading = false;
    arm();
  }

  /** Changes during a push are sent with the next one. */
  function arm(): void {
    if (timer || isReading || !isPending) return;
    timer = setTimeout(() => void pushOnce(), GATHER_MS).unref();
  }

  /** Schedules a push. Later changes join the pending push without delaying it. */
  function schedule(): void {
    isPending = true;
    arm();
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
