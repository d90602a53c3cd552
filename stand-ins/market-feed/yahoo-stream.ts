import type { Server } from 'node:http';
import { WebSocketServer, type WebSocket } from 'ws';
import type { Market } from './market';
import { encodeQuote } from './quote-record';

export interface StreamOptions {
  /** How often each symbol is checked; a quote is sent if it was traded since. */
  updatesPerSecond: number;
  now: () => number;
}

/** Symbols are updated at different times between two checks, like real trades. */
const slices = 10;
/** Subscriptions expire unless they are renewed. */
const forgetAfterMs = 60_000;

interface Subscriber {
  socket: WebSocket;
  /** When each symbol was last subscribed to. */
  symbols: Map<string, number>;
}

function readSymbols(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((symbol) => typeof symbol === 'string') : [];
}

/**
 * Yahoo's quote stream: receives `{"subscribe": ["AAPL"]}`, sends `{"type": "pricing", "message":
 * …}`.
 */
export function serveYahooStream(server: Server, market: Market, options: StreamOptions) {
  const { updatesPerSecond, now } = options;
  const sockets = new WebSocketServer({ server });
  const subscribers = new Set<Subscriber>();
  const lastSent = new Map<string, number>();
  let muted = false;
  let slice = 0;

  function message(symbol: string, onlyNews: boolean): string | null {
    const instrument = market.find(symbol);
    if (!instrument) return null;
    const quote = market.quote(instrument, now());
    if (onlyNews && lastSent.get(symbol) === quote.trade.at) return null;
    lastSent.set(symbol, quote.trade.at);
    return JSON.stringify({ type: 'pricing', message: encodeQuote(instrument, quote) });
  }

  function send({ socket }: Subscriber, text: string | null): void {
    if (text && !muted) socket.send(text);
  }

  function take(subscriber: Subscriber, text: string): void {
    const command = JSON.parse(text) as Record<string, unknown>;
    for (const symbol of readSymbols(command.subscribe)) {
      // Sends the last quote immediately, so that a symbol has a price while its market is closed.
      if (!subscriber.symbols.has(symbol)) send(subscriber, message(symbol, false));
      subscriber.symbols.set(symbol, now());
    }
    for (const symbol of readSymbols(command.unsubscribe)) subscriber.symbols.delete(symbol);
  }

  sockets.on('connection', (socket) => {
    const subscriber: Subscriber = { socket, symbols: new Map() };
    subscribers.add(subscriber);
    socket.on('message', (data: Buffer) => {
      try {
        take(subscriber, data.toString());
      } catch {
        socket.close(1003, 'Expected {"subscribe": [...]}');
      }
    });
    // After an error, "close" is emitted too.
    socket.on('error', () => undefined);
    socket.on('close', () => subscribers.delete(subscriber));
  });

  function beat(): void {
    slice = (slice + 1) % slices;
    const oldest = now() - forgetAfterMs;
    const wanted = new Map<string, Subscriber[]>();
    for (const subscriber of subscribers) {
      for (const [symbol, askedAt] of subscriber.symbols) {
        if (askedAt < oldest) subscriber.symbols.delete(symbol);
        else wanted.set(symbol, [...(wanted.get(symbol) ?? []), subscriber]);
      }
    }
    let index = 0;
    for (const [symbol, listeners] of wanted) {
      if (index++ % slices !== slice) continue;
      const text = message(symbol, true);
      for (const subscriber of listeners) send(subscriber, text);
    }
  }
  const timer = setInterval(beat, 1000 / updatesPerSecond / slices);

  return {
    /** Terminates every connection without a close frame, like a network failure. */
    drop(): void {
      for (const { socket } of subscribers) socket.terminate();
    },
    /** Keeps the connections open but sends nothing more. */
    mute(silent: boolean): void {
      muted = silent;
    },
    /** Sends any text to all connections. */
    sendRaw(text: string): void {
      for (const { socket } of subscribers) socket.send(text);
    },
    stop(): void {
      clearInterval(timer);
      for (const { socket } of subscribers) socket.terminate();
      sockets.close();
    },
  };
}
