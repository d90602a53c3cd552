import { EventEmitter } from 'node:events';
import type { DayClock } from '../../world/clock';

interface ConnectionEvents {
  onData: (data: Buffer) => void;
  /** The other side has closed it. */
  onClose: () => void;
}

export type Connection = ReturnType<GatewaySocket['toConnection']>;
export type Connect = GatewayNetwork['connect'];

/** Whether it begins with the state of an order, which IB may send several times. */
const isAboutOrder = (data: Buffer) => /^[35]\0/.test(data.toString('latin1', 4, 6));

/** The Gateway's end of a connection: has what the stand-in uses of a socket. */
export class GatewaySocket extends EventEmitter {
  writable = true;

  constructor(
    private readonly client: ConnectionEvents,
    private readonly network: GatewayNetwork,
  ) {
    super();
  }

  write(data: Buffer): void {
    if (!this.writable) return;
    const count = this.network.repeatsOrders && isAboutOrder(data) ? 2 : 1;
    for (let sent = 0; sent < count; sent += 1) {
      this.network.deliver(() => this.client.onData(data));
    }
  }

  end(): void {
    if (!this.writable) return;
    this.writable = false;
    this.network.deliver(() => this.client.onClose());
    this.emit('close');
  }

  destroy = () => this.end();

  /** What the client does with its own end. */
  toConnection() {
    return {
      send: (data: Buffer) => void (this.writable && this.emit('data', data)),
      close: () => {
        if (!this.writable) return;
        this.writable = false;
        this.emit('close');
      },
    };
  }
}

type Listener = (socket: GatewaySocket) => void;

/** Stands for `node:net`, with one listening port at a time. */
export class GatewayNetwork {
  repeatsOrders = false;
  delayMs = 0;
  private arrivesAt = 0;
  private listening: { port: number; accept: Listener } | null = null;
  private readonly sockets = new Set<GatewaySocket>();

  constructor(private readonly clock: DayClock) {}

  /** In order, also when the delay ends. */
  deliver(arrive: () => void): void {
    const { now } = this.clock;
    this.arrivesAt = Math.max(this.arrivesAt, now + this.delayMs);
    if (this.arrivesAt <= now) arrive();
    else this.clock.after(this.arrivesAt - now, arrive, { isOutside: true });
  }

  createServer = (accept: Listener) => ({
    once: () => undefined,
    address: () => ({ port: this.listening?.port }),
    listen: (port: number, _host: string, done: () => void) => {
      this.listening = { port, accept };
      done();
    },
    close: (done: () => void) => {
      this.listening = null;
      done();
    },
  });

  /** Returns null where nothing listens. */
  connect = (port: number, events: ConnectionEvents): Connection | null => {
    if (this.listening?.port !== port) return null;
    const socket = new GatewaySocket(events, this);
    this.sockets.add(socket);
    socket.on('close', () => this.sockets.delete(socket));
    this.listening.accept(socket);
    return socket.toConnection();
  };

  dropAll(): void {
    for (const socket of this.sockets) socket.end();
  }
}
