import { IncomingMessage, ServerResponse } from 'node:http';
import { Duplex } from 'node:stream';
import type { Express } from 'express';

export interface HttpRequest {
  method: string;
  /** Path and query. */
  url: string;
  headers: Record<string, string>;
  body: string;
  /** Aborts when the client is gone. */
  client?: AbortSignal;
}

export interface HttpReply {
  status: number;
  body: string;
}

/** Takes what a reply writes, at once. */
class ReplySocket extends Duplex {
  readonly written: Buffer[] = [];
  override _read(): void {}
  override _write(chunk: Buffer, _encoding: string, done: () => void): void {
    this.written.push(chunk);
    done();
  }
}

/** Passes a request to the application without a network, whose timing would differ each time. */
export function exchange(application: Express, request: HttpRequest): Promise<HttpReply> {
  const { method, url, headers, body, client } = request;
  const socket = new ReplySocket();
  const incoming = new IncomingMessage(socket as never);
  Object.assign(incoming, {
    method,
    url,
    // Else its end would count as a lost connection.
    complete: true,
    headers: {
      host: '127.0.0.1',
      ...(body !== '' && { 'content-length': String(Buffer.byteLength(body)) }),
      ...headers,
    },
  });
  incoming.push(body);
  incoming.push(null);
  const reply = new ServerResponse(incoming);
  // Without a length the reply then ends with the connection, in place of being sent in chunks.
  Object.assign(reply, { useChunkedEncodingByDefault: false, shouldKeepAlive: false });
  reply.sendDate = false;
  reply.assignSocket(socket as never);
  socket.on('drain', () => reply.emit('drain'));
  const leave = () => void socket.destroy();
  client?.addEventListener('abort', leave);
  return new Promise((resolve) => {
    reply.on('finish', () => {
      client?.removeEventListener('abort', leave);
      const text = Buffer.concat(socket.written).toString();
      resolve({ status: reply.statusCode, body: text.slice(text.indexOf('\r\n\r\n') + 4) });
    });
    application(incoming, reply);
  });
}
