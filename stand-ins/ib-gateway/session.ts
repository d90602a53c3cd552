/*
 * Serves one client's socket. Incoming chunks are cut into frames: a greeting settles the protocol
 * version, while other frames are split into fields, recorded in the gateway, counted against the
 * rate limit and passed to the handler in `answers` for their message id. Handlers work on the
 * shared gateway and on the session's own subscriptions, and reply through `write`, directly or by
 * way of `send`. Reading and writing both pass through `gateway.traffic`, so it can delay either
 * direction.
 */
import type { Socket } from 'node:net';
import { contractOf, findContracts } from './contracts';
import type { Gateway } from './gateway';
import { fieldsOf, FrameReader } from './frames';
import { answerFundamentals } from './fundamentals';
import { LiveData } from './live-data';
import { message, type MessageName } from './messages';
import {
  completedMessage,
  executionMessages,
  orderLists,
  orderMessages,
  type OrderList,
} from './order-messages';
import { isOpen, readOrder } from './orders';

const protocolVersion = 178;
/** The Gateway disconnects clients that send more messages than this within a second. */
const messagesPerSecond = 50;

/** One client's connection, from its greeting to its end. */
export class Session {
  /** Null until the client has sent its id. */
  clientId: number | null = null;
  readonly liveData: LiveData;
  followsAccount = false;
  readonly followedPnL = new Set<string>();
  /** Contract ids of positions, by request id. */
  readonly followedPositionPnL = new Map<string, number>();
  /**
   * The last message sent for each request id, which `sendIfNew` compares with the next one.
   */
  private readonly latest = new Map<string, Buffer>();
  private readonly reader = new FrameReader();
  /**
   * Arrival times of the messages counted within the last second.
   */
  private arrivals: number[] = [];

  constructor(
    private readonly gateway: Gateway,
    readonly socket: Socket,
  ) {
    const { market, now, lines, dataFaults } = gateway;
    this.liveData = new LiveData(market, now, lines, dataFaults, (data) => this.write(data));
    // A Gateway that hangs reads everything later, even from a client that has gone.
    socket.on('data', (chunk) => {
      // Taken before the chunk is passed on, so that chunks read late still count for the rate at
      // the time when they came in.
      const arrivedAt = Date.now();
      gateway.traffic.pass(() => this.read(chunk, arrivedAt));
    });
    // Node throws on a socket error that has no listener. Destroying the socket leads to `close`,
    // which removes the session from the gateway.
    socket.on('error', () => socket.destroy());
    socket.on('close', () => gateway.sessions.delete(this));
  }

  private read(chunk: Buffer, arrivedAt: number): void {
    // A chunk needn't match a message: the reader may yield several frames for it, or none yet.
    for (const { greeting, body } of this.reader.push(chunk)) {
      if (greeting !== undefined) this.greet(greeting);
      else if (body) this.receive(body, arrivedAt);
    }
  }

  write(data: Buffer): void {
    // `writable` is checked inside the callback, because the socket may have ended by the time it
    // runs.
    this.gateway.traffic.pass(() => void (this.socket.writable && this.socket.write(data)));
  }

  send(name: MessageName, values?: object): void {
    this.write(message(name, values));
  }

  /** Sends the figures of a subscription if they have changed. */
  sendIfNew(name: MessageName, reqId: string, figures: object): void {
    const data = message(name, { reqId, ...figures });
    // Compares the encoded bytes, so a change too small to alter the message isn't sent. The
    // request id alone is the key.
    if (this.latest.get(reqId)?.equals(data)) return;
    this.latest.set(reqId, data);
    this.write(data);
  }

  private greet(greeting: string): void {
    // `v100..178` gives 100 and 178; a single `v178` counts as both ends of the range. A range
    // such as `v100..151` stops short of our version, and the connection ends without a reply.
    const [lowest = 0, highest = lowest] = greeting.replace('v', '').split('..').map(Number);
    if (lowest > protocolVersion || highest < protocolVersion) {
      this.socket.end();
      return;
    }
    const fields = `${protocolVersion}\0${new Date(this.gateway.now()).toISOString()}\0`;
    const length = Buffer.alloc(4);
    // The length prefix counts characters, which works because these fields are plain ASCII: 4 for
    // the version, 24 for the time and 1 for the last separator make 29.
    length.writeUInt32BE(fields.length);
    this.write(Buffer.concat([length, Buffer.from(fields)]));
  }

  private receive(body: Buffer, arrivedAt: number): void {
    const fields = fieldsOf(body);
    // Until the client has its id, the message is taken to be the start request, which carries the
    // id in this field.
    const clientId = this.clientId ?? Number(fields[2]);
    // Recorded before the rate check, so even a message that is refused shows up here. The bytes
    // are copied so that the record has its own.
    this.gateway.received.push({ clientId, fields, bytes: Buffer.from(body) });
    // A sliding window: 50 messages within 1000 ms pass, and the 51st gets the error and ends the
    // connection without being handled.
    this.arrivals = this.arrivals.filter((one) => arrivedAt - one < 1000);
    this.arrivals.push(arrivedAt);
    if (this.arrivals.length > messagesPerSecond) {
      const text = 'Max rate of messages per second has been exceeded';
      this.send('error', { code: 100, message: text });
      this.socket.end();
      return;
    }
    const answer = answers[fields[0] ?? ''];
    if (answer) answer(this, this.gateway, fields);
    else {
      const text = `The stand-in doesn't know the request ${fields[0]}.`;
      this.send('error', { code: 505, message: text });
    }
  }
}

function sendList(
  session: Session,
  { silentLists }: Gateway,
  list: OrderList,
  rows: readonly Buffer[],
  values?: object,
): void {
  // Completed orders count as empty even if there are rows, so silencing that list drops its rows
  // too. The other lists fall silent only when they have nothing to show.
  const isEmpty = rows.length === 0 || list === 'completedOrders';
  if (isEmpty && silentLists.includes(list)) return;
  for (const row of rows) session.write(row);
  session.send(orderLists[list], values);
}

const readOnlyText =
  "Error validating request.-'bW' : cause - The API interface is currently in Read-Only mode.";

/**
 * Requests without an id of their own are refused under -1.
 */
function refuseOrders(session: Session, reqId = -1): void {
  session.send('error', { reqId, code: 321, message: readOnlyText });
}

type Answer = (session: Session, gateway: Gateway, fields: string[]) => void;

/** Handlers by message id. Their fields begin with that id. */
const answers: Record<string, Answer> = {
  71: (session, gateway, fields) => gateway.start(session, Number(fields[2])),
  49: (session, { now }) => session.send('currentTime', { time: Math.floor(now() / 1000) }),
  1: ({ liveData }, _, fields) => liveData.followQuotes(fields[2]!, fields[4]!),
  2: ({ liveData }, _, fields) => liveData.stop(fields[2]!),
  50: ({ liveData }, _, fields) => liveData.followBars(fields[2]!, fields[4]!),
  51: ({ liveData }, _, fields) => liveData.stop(fields[2]!),
  // Accepted without a reply; without this entry the client would get the error for an unknown
  // request.
  59: () => undefined,
  3: (session, gateway, fields) => {
    // `readOrder` expects the order id first, so the message id is removed. A refusal needs that
    // id, hence the reading before the check.
    const { orderId, terms, transmit } = readOrder(fields.slice(1));
    if (gateway.readOnly) return refuseOrders(session, orderId);
    gateway.place(session.clientId ?? 0, orderId, terms, transmit);
  },
  4: (session, { book }, fields) => book.cancel(session.clientId ?? 0, Number(fields[2])),
  5: (session, gateway) => {
    const { book, readOnly } = gateway;
    if (readOnly) return refuseOrders(session);
    // Must come before the filter below, so that the list reflects what the binding changed.
    if (session.clientId === 0) book.bindManualOrders();
    const own = book.orders.filter((one) => isOpen(one) && one.clientId === session.clientId);
    sendList(session, gateway, 'openOrders', own.map(orderMessages));
  },
  16: (session, gateway) => {
    const { book, readOnly } = gateway;
    if (readOnly) return refuseOrders(session);
    // Orders still held back are left out here, whereas a client's own list above includes them.
    const open = book.orders.filter((order) => isOpen(order) && order.status !== 'Held');
    sendList(session, gateway, 'openOrders', open.map(orderMessages));
  },
  99: (session, gateway) => {
    const done = gateway.book.orders.filter((order) => !isOpen(order));
    sendList(session, gateway, 'completedOrders', done.map(completedMessage));
  },
  7: (session, gateway, fields) => {
    const reqId = fields[2]!;
    const fills = gateway.book
      .listExecutions()
      .map((one) => executionMessages(reqId, one, gateway.account));
    sendList(session, gateway, 'executions', fills, { reqId });
  },
  6: (session, gateway, fields) => {
    // Any value other than `1` ends the subscription, without a reply.
    session.followsAccount = fields[2] === '1';
    if (!session.followsAccount) return;
    gateway.tellAccount(session);
    session.send('accountDownloadEnd', { account: gateway.account.id });
  },
  92: (session, gateway, fields) => {
    // Added before the call, so that the gateway already finds this subscription when it reports.
    session.followedPnL.add(fields[1]!);
    gateway.tellPnL(session);
  },
  94: (session, gateway, fields) => {
    // The contract id follows the request id, the account and one more field.
    session.followedPositionPnL.set(fields[1]!, Number(fields[4]));
    gateway.tellPnL(session);
  },
  9: (session, { market, now }, fields) => {
    const [, , reqId, conId, symbol = ''] = fields;
    const sought = { conId: Number(conId), symbol, currency: fields[12]! };
    // A name counts as existing only if the market has a quote for it now.
    const found = findContracts(sought, (name) => market.quote(name, now()) !== null);
    if (found.length === 0) {
      const text = 'No security definition has been found for the request';
      return session.send('error', { reqId, code: 200, message: text });
    }
    for (const name of found) {
      const contract = contractOf(name);
      // The later fields override the spread: `exchange` becomes `SMART`, and the contract's own
      // exchange moves to `primaryExchange`.
      session.send('contractDetails', {
        ...contract,
        exchange: 'SMART',
        reqId,
        marketName: contract.tradingClass,
        minTick: 0.01,
        name: `${contract.symbol} Corporation`,
        primaryExchange: contract.exchange,
        stockType: 'COMMON',
      });
    }
    session.send('contractDetailsEnd', { reqId });
  },
  20: (session, { answerHistory, holdsHistory }, fields) => {
    // The request stays unanswered while history is held.
    if (holdsHistory) return;
    // After the request id and the contract's 12 fields.
    const [, endTime, barSize, duration, useRth] = fields.slice(14);
    session.write(
      answerHistory({
        reqId: fields[1]!,
        symbol: fields[3]!,
        endTime: endTime!,
        barSize: barSize!,
        duration: duration!,
        useRth: useRth!,
      }),
    );
  },
  // Without a quote for the symbol, the price passed on is 0.
  52: (session, { market, now, fundamentals }, fields) =>
    answerFundamentals(
      session,
      fundamentals,
      fields[2]!,
      market.quote(fields[4]!, now())?.last ?? 0,
    ),
};
