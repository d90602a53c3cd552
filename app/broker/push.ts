import type { EventChannel } from '../platform/event-channel';
import { createLogger } from '../platform/logger';
import { errorMessage } from '../shared/errors';
import type { BrokerRouter } from './router';

const logger = createLogger('BrokerPush');

/** A bracket that fills changes three orders and a position within moments. */
const GATHER_MS = 750;

const allScopes = ['orders', 'positions'] as const;
export type BrokerPushScope = (typeof allScopes)[number];

export interface BrokerPush {
  /** Schedules a push. Later changes join the pending push without delaying it. */
  schedule(scopes?: readonly BrokerPushScope[]): void;
  /** Handles an unsolicited event from the IB service. */
  handleIbEvent(event: string, payload: { scopes?: unknown }): void;
}

export interface BrokerPushOptions {
  router: BrokerRouter;
  eventChannel: EventChannel;
}

/** Emits the active broker's positions and orders to every open page, batching changes. */
export function createBrokerPush({ router, eventChannel }: BrokerPushOptions): BrokerPush {
  const pending = new Set<BrokerPushScope>();
  let timer: NodeJS.Timeout | null = null;
  let isReading = false;

  async function push(): Promise<void> {
    const scopes = new Set(pending);
    pending.clear();
    // No page is connected, and one that connects later fetches the state itself.
    if (eventChannel.engine.clientsCount === 0) return;
    try {
      const { account, trades } = await router.readAccount();
      if (scopes.has('positions')) eventChannel.emit('positions-updated', account);
      if (scopes.has('orders')) eventChannel.emit('daily-trades-updated', trades);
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
    if (timer || isReading || pending.size === 0) return;
    timer = setTimeout(() => void pushOnce(), GATHER_MS).unref();
  }

  function schedule(scopes: readonly BrokerPushScope[] = allScopes): void {
    for (const scope of scopes) pending.add(scope);
    arm();
  }

  return {
    schedule,
    handleIbEvent(event, { scopes }) {
      if (event !== 'broker_update' || router.nameBroker() !== 'ib') return;
      const named = allScopes.filter((scope) => Array.isArray(scopes) && scopes.includes(scope));
      schedule(named.length > 0 ? named : allScopes);
    },
  };
}
