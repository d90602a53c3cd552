import { once } from 'node:events';
import { createServer, type Server as HttpServer } from 'node:http';
import { connect, type AddressInfo, type Server } from 'node:net';
import { AppError } from '../shared/errors';

const MAX_CONNECT_MS = 4_000;

/** Another program listens on the port, or the system has reserved it. */
export class PortTakenError extends AppError {
  override name = 'PortTakenError';
}

const takenPortReasons: Record<string, string> = {
  EADDRINUSE: 'in use by another program',
  // On Windows, Hyper-V, WSL and Docker reserve ranges of ports.
  EACCES: 'reserved by the system',
};

/** Listens on the loopback address only. Returns the port; 0 picks a free one. */
export async function listenOnLoopback(server: Server, port: number): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    const onError = (error: NodeJS.ErrnoException): void => {
      const reason = takenPortReasons[error.code ?? ''];
      const { code } = error;
      reject(reason ? new PortTakenError(`Port ${port} is ${reason}.`, { code }) : error);
    };
    server.once('error', onError);
    server.listen(port, '127.0.0.1', () => {
      server.off('error', onError);
      resolve();
    });
  });
  return (server.address() as AddressInfo).port;
}

/** Frees the port at once: browsers keep connections open for a while. */
export async function closeNow(server: HttpServer): Promise<void> {
  await new Promise((resolve) => {
    server.close(resolve);
    server.closeAllConnections();
  });
}

/** Returns why the port can't be used, or null when it can. Rejects for an invalid port. */
export async function findPortProblem(port: number): Promise<PortTakenError | null> {
  const server = createServer();
  try {
    await listenOnLoopback(server, port);
    return null;
  } catch (error) {
    if (error instanceof PortTakenError) return error;
    throw error;
  } finally {
    await closeNow(server);
  }
}

/** Whether a program accepts connections at this address. */
export async function isListening(host: string, port: number): Promise<boolean> {
  const socket = connect({ host, port });
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(MAX_CONNECT_MS) });
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

export async function isPortFree(port: number): Promise<boolean> {
  return (await findPortProblem(port)) === null;
}
