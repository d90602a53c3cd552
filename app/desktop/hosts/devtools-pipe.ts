import type { Readable, Writable } from 'node:stream';

type Params = Record<string, unknown>;
type Listener = (params: never, sessionId: string | undefined) => void;

/** A DevTools session with one page. */
export interface DevToolsPage {
  send<Result = unknown>(method: string, params?: Params): Promise<Result>;
  on<Event>(method: string, listener: (event: Event) => void): void;
  detach(): Promise<unknown>;
}

interface DevToolsMessage {
  id?: number;
  method?: string;
  params?: Params;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

/** Implements the DevTools protocol over a pair of pipes: JSON messages, each terminated by NUL. */
export class DevToolsPipe {
  #lastId = 0;
  readonly #waiting = new Map<
    number,
    { method: string; resolve: (result: never) => void; reject: (error: Error) => void }
  >();
  readonly #listeners = new Map<string, Set<Listener>>();

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    let pending = '';
    input.setEncoding('utf8').on('data', (text: string) => {
      const messages = (pending + text).split('\0');
      pending = messages.pop()!;
      for (const message of messages) this.#receive(JSON.parse(message) as DevToolsMessage);
    });
    const onEnd = (): void => this.#end();
    input.on('close', onEnd).on('error', onEnd);
    output.on('error', onEnd);
  }

  send<Result = unknown>(method: string, params?: Params, sessionId?: string): Promise<Result> {
    if (!this.output.writable) return Promise.reject(this.#closedError(method));
    const id = ++this.#lastId;
    return new Promise<Result>((resolve, reject) => {
      this.#waiting.set(id, { method, resolve, reject });
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  on<Event>(method: string, listener: (event: Event, sessionId?: string) => void): void {
    const listeners = this.#listeners.get(method) ?? new Set();
    this.#listeners.set(method, listeners.add(listener));
  }

  async attach(targetId: string): Promise<DevToolsPage> {
    const { sessionId } = await this.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    return {
      send: (method, params) => this.send(method, params, sessionId),
      on: <Event>(method: string, listener: (event: Event) => void) =>
        this.on<Event>(method, (event, from) => {
          if (from === sessionId) listener(event);
        }),
      detach: () => this.send('Target.detachFromTarget', { sessionId }),
    };
  }

  #receive({ id, method, params, result, error, sessionId }: DevToolsMessage): void {
    if (id === undefined) {
      for (const listener of this.#listeners.get(method ?? '') ?? []) {
        listener(params as never, sessionId);
      }
      return;
    }
    const call = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result as never);
  }

  #end(): void {
    this.output.destroy();
    for (const { method, reject } of this.#waiting.values()) reject(this.#closedError(method));
    this.#waiting.clear();
  }

  #closedError(method: string): Error {
    return new Error(`${method}: the browser has ended.`);
  }
}
