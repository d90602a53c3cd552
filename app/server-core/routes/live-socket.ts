/** Handles live subscriptions over the event channel. */
import type { MarketDataStreamManager, RealtimeProviderSelector } from '../../market_data';
import type { EventChannel, EventConnection } from '../../platform/event-channel';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { LiveBarsRequest, LiveBarsSource } from '../../shared/live-bars';
import { normalizeSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';

const logger = createLogger('EventChannel');

export interface LiveSocketOptions {
  streams: Pick<
    MarketDataStreamManager,
    'subscribeSocketToLiveBars' | 'unsubscribeSocketFromLiveBars' | 'cleanupSocket'
  >;
  router: Pick<RealtimeProviderSelector, 'resolveChain'>;
  /** Pings Interactive Brokers. Takes up to 18 s if it doesn't respond. */
  probeIb?: () => Promise<unknown>;
  /** Whether the app has a window of its own, which runs the strategies. */
  hasWindow?: boolean;
}

type Acknowledge = (reply: { success: boolean }) => void;

/** Validated, because any local program may connect. */
function readEvent(given: unknown[]): { request: LiveBarsRequest; acknowledge: Acknowledge } {
  const [payload] = given;
  const acknowledge = given.find((part) => typeof part === 'function');
  const record = typeof payload === 'object' ? (payload as Partial<LiveBarsRequest> | null) : null;
  return {
    request: { ...record, symbol: readText(record?.symbol), barSize: readText(record?.barSize) },
    acknowledge: (acknowledge as Acknowledge | undefined) ?? (() => undefined),
  };
}

/** Runs tasks of the same key in sequence, and different keys concurrently. */
function createQueues() {
  const last = new Map<string, Promise<void>>();
  return (key: string, work: () => Promise<void>): void => {
    const done = (last.get(key) ?? Promise.resolve()).then(work).finally(() => {
      if (last.get(key) === done) last.delete(key);
    });
    last.set(key, done);
  };
}

export function serveLiveBars(
  eventChannel: EventChannel,
  { streams, router, probeIb, hasWindow = false }: LiveSocketOptions,
): void {
  async function subscribe(
    connection: EventConnection,
    request: LiveBarsRequest,
  ): Promise<LiveBarsSource | null> {
    // The provider depends on the settings, so the symbol is enough as the key.
    const mayUseIb = router.resolveChain('realtime', { symbol: request.symbol }).includes('ib');
    if (mayUseIb) await probeIb?.();
    return connection.connected ? streams.subscribeSocketToLiveBars(connection, request) : null;
  }

  eventChannel.on('connection', (connection) => {
    logger.info(`Client connected: ${connection.id}`);
    connection.emit('test-connection', { message: 'WebSocket connection established' });
    connection.emit('app-window', { hasWindow });

    // The page may unsubscribe while the subscribe is still waiting for Interactive Brokers.
    const enqueue = createQueues();
    function handle(
      given: unknown[],
      failure: { log: string; reply: string },
      work: (request: LiveBarsRequest) => Promise<object | null>,
    ): void {
      const { request, acknowledge } = readEvent(given);
      enqueue(`${normalizeSymbol(request.symbol)}::${request.barSize}`, async () => {
        try {
          const answer = await work(request);
          if (answer) acknowledge({ success: true, ...answer });
        } catch (error) {
          logger.warn(failure.log, error);
          const reply = { success: false, error: errorMessage(error, failure.reply) };
          acknowledge(reply);
        }
      });
    }

    connection.on('subscribe-live-bars', (...given) => {
      const failure = { log: 'Failed to subscribe to live bars:', reply: 'Subscription failed' };
      handle(given, failure, (request) => subscribe(connection, request));
    });
    connection.on('unsubscribe-live-bars', (...given) => {
      const failure = { log: 'Failed to unsubscribe from live bars:', reply: 'Unsubscribe failed' };
      handle(given, failure, async (request) => {
        streams.unsubscribeSocketFromLiveBars(connection, request);
        return {};
      });
    });
    connection.on('disconnect', () => {
      streams.cleanupSocket(connection);
      logger.info(`Client disconnected: ${connection.id}`);
    });
  });
}
