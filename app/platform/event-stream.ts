import type { Response } from 'express';

/**
 * Makes a response stream events. Sends the headers at once, so that the client knows that its
 * request was accepted.
 */
export function openEventStream(reply: Response) {
  reply.writeHead(200, {
    'Content-Type': 'text/event-stream',
    'Cache-Control': 'no-cache, no-transform',
    Connection: 'keep-alive',
    // Disables response buffering in proxies.
    'X-Accel-Buffering': 'no',
  });
  reply.flushHeaders();
  const write = (text: string): void => {
    // Drops events from work that continued after the client disconnected.
    if (reply.writableEnded || reply.destroyed) return;
    reply.write(text);
  };
  return {
    /** Sends a value as JSON, optionally as a named event. */
    send: (data: unknown, name?: string): void =>
      write(`${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(data)}\n\n`),
    /** Sends a comment line, which keeps an idle connection open. */
    sendHeartbeat: (): void => write(': heartbeat\n\n'),
    end: (): void => void reply.end(),
  };
}
