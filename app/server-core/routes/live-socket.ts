/** Takes the live subscriptions of pages over the event channel. */
import type { RealtimeProviderSelector } from '../../market_data';
import type { EventChannel, EventConnection } from '../../platform/event-channel';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { LiveBarsRequest, LiveBarsSource } from '../../shared/live-bars';
import { normalizeSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';

const logger = createLogger('EventChannel');

/** Counts how often a connection subscribes to a symbol and bar size. */
export interface LiveBarStreams {
  /** Throws when no provider can serve the request. */
  subscribeSocketToLiveBars(connection: EventConnection, request: LiveBarsRequest): LiveBarsSource;
  unsubscribeSocketFromLiveBars(connection: EventConnection, request: LiveBarsRequest): void;
  /** Gives up all that the connection has subscribed to. */
  cleanupSocket(connection: EventConnection): void;
}

export interface LiveSocketOptions {
  streams: LiveBarStreams;
  router: Pick<RealtimeProviderSelector, 'resolveChain'>;
  /** Finds out whether Interactive Brokers answers. Takes up to 18 s when it doesn't. */
  probeIb?: () => Promise<unknown>;
}

type Acknowledge = (reply: { success: boolean }) => void;

/** Other programs connect too, and send whatever they like. */
function readEvent(given: unknown[]): { request: LiveBarsRequest; acknowledge: Acknowledge } {
  const [payload] = given;
  const acknowledge = given.find((part) => typeof part === 'function');
  const record = typeof payload === 'object' ? (payload as Partial<LiveBarsRequest> | null) : null;
  return {
    request: { ...record, symbol: readText(record?.symbol), barSize: readText(record?.barSize) },
    acknowledge: (acknowledge as Acknowledge | undefined) ?? (() => undefined),
  };
}

/** Runs work one after the other for each key, and different keys side by side. */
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
  { streams, router, probeIb }: LiveSocketOptions,
): void {
  async function subscribe(
    connection: EventConnection,
    request: LiveBarsRequest,
  ): Promise<LiveBarsSource | null> {
    // Who serves live bars is up to the settings, so the symbol alone decides.
    const mayUseIb = router.resolveChain('realtime', { symbol: request.symbol }).includes('ib');
    if (mayUseIb) await probeIb?.();
    return connection.connected ? streams.subscribeSocketToLiveBars(connection, request) : null;
  }

  eventChannel.on('connection', (connection) => {
    logger.info(`Client connected: ${connection.id}`);
    connection.emit('test-connection', { message: 'WebSocket connection established' });

    // A page may leave a symbol while its subscription still waits for Interactive Brokers.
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
