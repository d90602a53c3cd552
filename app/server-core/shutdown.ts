import type { Server } from 'node:http';
import { endWithLauncher } from '../platform/launcher';
import { createLogger } from '../platform/logger';

const logger = createLogger('Server');

/** Grace period before open connections are closed. */
const MAX_GOODBYE_MS = 5_000;

/**
 * Stops the services in the given order, on a termination signal or any other exit. Each `stop`
 * must be synchronous, because an exiting process waits for nothing.
 */
export function stopAtEnd(httpServer: Server, stops: readonly (() => void)[]): void {
  let isShuttingDown = false;

  function stopServices(): void {
    for (const stop of stops) {
      try {
        stop();
      } catch (error) {
        logger.warn('A service could not be stopped:', error);
      }
    }
  }

  function endOnSignal(signal: NodeJS.Signals): void {
    if (isShuttingDown) return;
    isShuttingDown = true;
    logger.info(`Received ${signal}. Closing live feeds and shutting down server...`);
    stopServices();
    // Pages would keep using their open connections while polling for the server.
    httpServer.prependListener('request', (_request, reply) => {
      reply.shouldKeepAlive = false;
    });
    httpServer.close(() => process.exit(0));
    setTimeout(() => process.exit(0), MAX_GOODBYE_MS).unref();
  }

  // SIGHUP is sent when the terminal closes.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, endOnSignal);
  endWithLauncher();
  process.on('exit', () => {
    if (isShuttingDown) return;
    logger.info('Process exiting - cleaning up live streams...');
    stopServices();
  });
}
