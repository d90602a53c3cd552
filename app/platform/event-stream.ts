import type { Response } from 'express';

/** A response that stays open and streams events. */
export interface EventStream {
  /** Sends a value as JSON, under a name when the reader listens for names. */
  send(data: unknown, name?: string): void;
  /** Sends a comment line, which keeps an idle connection open. */
  sendHeartbeat(): void;
  end(): void;
}

/** Starts the reply at once, so that the reader knows that its request was accepted. */
export function openEventStream(reply: Response): EventStream {
  reply.writeHead(200, {
    'Content-Type': 'text/event-stream',
    'Cache-Control': 'no-cache, no-transform',
    Connection: 'keep-alive',
    // Proxies that collect replies let this one through.
    'X-Accel-Buffering': 'no',
  });
  reply.flushHeaders();
  const write = (text: string): void => {
    // Late news of work that went on after the reader had left.
    if (reply.writableEnded || reply.destroyed) return;
    reply.write(text);
  };
  return {
    send: (data, name) =>
      write(`${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(data)}\n\n`),
    sendHeartbeat: () => write(': heartbeat\n\n'),
    end: () => void reply.end(),
  };
}
