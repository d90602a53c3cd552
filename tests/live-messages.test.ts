/*
 * Sends prices, bars and statuses through a live channel to three real socket clients and compares
 * what each of them receives. One client takes messages as they come, one only when the test asks,
 * and one never takes any and so hears each message as an event. The order of steps matters: a
 * batch counts as sent once the third client has heard its last message, and only then does the
 * test look at what has gathered for the slow one.
 */
import { createServer } from 'node:http';
import { io, type Socket } from 'socket.io-client';
import { expect, test, vi } from 'vitest';
import { createLiveChannel } from '../app/market_data';
import { takeLiveMessages } from '../app/page/foundation/api/take-live-messages';
import { createEventChannel } from '../app/platform/event-channel';
import { listenOnLoopback } from '../app/platform/listening';
import type {
  LiveMessage,
  PageToServerEvents,
  ServerToPageEvents,
} from '../app/shared/event-channel';

const pair = { symbol: 'AAPL', barSize: '1 min' };
const tick = (close: number) =>
  ['live-tick', { ...pair, tick: { close } }] as unknown as LiveMessage;
const bar = (date: string, close: number, isFinal = false) =>
  ['live-bar', { ...pair, bar: { date, close }, isFinal }] as unknown as LiveMessage;
const status = (name: string) =>
  ['live-bar-status', { ...pair, status: name }] as unknown as LiveMessage;

/**
 * The messages that may be skipped: a tick, or a bar that is still changing. A final bar isn't one
 * of them.
 */
const isPrice = ([name, event]: LiveMessage) =>
  name === 'live-tick' || (name === 'live-bar' && !event.isFinal);

/** Three clients: a page, one that takes messages only when the test does, and another program. */
async function openClients() {
  const httpServer = createServer();
  const channel = createEventChannel({ httpServer, isAllowedOrigin: () => true });
  const live = createLiveChannel(channel);
  channel.on('connection', (connection) => {
    // It only replies, which is enough for a round trip: once the reply is back, the server has
    // also received what the client sent before.
    connection.on('unsubscribe-live-bars', (_pair, reply) => reply?.({ success: true }));
  });
  // Port 0 lets the system choose a free one.
  const address = `http://127.0.0.1:${await listenOnLoopback(httpServer, 0)}`;

  async function open(prepare?: typeof takeLiveMessages) {
    const socket: Socket<ServerToPageEvents, PageToServerEvents> = io(address, { forceNew: true });
    const heard: LiveMessage[] = [];
    // As it removes itself, it mustn't hide the message from the next listener.
    socket.once('live-bar-status', () => undefined);
    for (const name of ['live-tick', 'live-bar', 'live-bar-status'] as const) {
      socket.on(name, (event: unknown) => void heard.push([name, event] as LiveMessage));
    }
    prepare?.(socket);
    await new Promise<void>((resolve) => socket.once('connect', resolve));
    return { socket, heard, take: () => socket.emitWithAck('take-live-messages') };
  }
  const [page, slow, other] = [await open(takeLiveMessages), await open(), await open()];
  const clients = [page, slow, other];
  return {
    page,
    slow,
    other,
    /** Returns once the other program has heard them. */
    send: async (...messages: LiveMessage[]): Promise<void> => {
      const ids = clients.map(({ socket }) => socket.id!);
      for (const message of messages) live.to(ids).emit(...message);
      // Compares by value, so a batch has to end with another message than the batch before it.
      await vi.waitFor(() => expect(other.heard.at(-1)).toEqual(messages.at(-1)));
    },
    close: async (): Promise<void> => {
      for (const { socket } of clients) socket.disconnect();
      await channel.close();
    },
  };
}

test('a slow page skips prices, but gets each final bar and each status, in order', async () => {
  const { page, slow, other, send, close } = await openClients();
  const taken = slow.take();
  // Until the server knows that it takes them.
  await slow.socket.emitWithAck('unsubscribe-live-bars', pair);
  await send(tick(1));
  expect(await taken).toEqual([tick(1)]);

  const later = [
    ...[status('error'), tick(2), bar('15:30', 2), bar('15:30', 3, true), bar('15:31', 4)],
    ...[status('streaming'), tick(3), bar('15:31', 5, true), status('error'), tick(4)],
  ];
  await send(...later);
  // Seven of the ten remain. Ticks 2 and 3 and the unfinished 15:30 bar give way to the final bar
  // after them, while the 15:31 bar at 4 stays, because a status follows it.
  expect(await slow.take()).toEqual([
    ...[status('error'), bar('15:30', 3, true), bar('15:31', 4)],
    ...[status('streaming'), bar('15:31', 5, true), status('error'), tick(4)],
  ]);
  expect(other.heard).toEqual([tick(1), ...later]);
  await vi.waitFor(() => expect(page.heard.at(-1)).toEqual(tick(4)));
  // Which prices the page skips depends on timing, so only the other messages are compared.
  const isNoPrice = (message: LiveMessage) => !isPrice(message);
  expect(page.heard.filter(isNoPrice)).toEqual(later.filter(isNoPrice));

  // What has gathered comes before the reply: it mustn't reach whoever subscribes again.
  await send(status('error'), tick(5));
  await slow.socket.emitWithAck('unsubscribe-live-bars', pair);
  // What was taken came in replies, not as events, so this last batch is all that was heard.
  expect(slow.heard).toEqual([status('error'), tick(5)]);
  await close();
});
