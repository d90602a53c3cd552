import type { Server } from 'node:http';
import { endWithLauncher } from '../platform/launcher';
import { createLogger } from '../platform/logger';

const logger = createLogger('Server');

/** What is still open after this time is cut off. */
const MAX_GOODBYE_MS = 5_000;

/**
 * Stops the services, in the given order, when the process is told to end and when it ends by any
 * other way. They must be stopped at once: nothing waits at an exit.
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
    // Pages that look for the server would go on over the connections that they have.
    httpServer.prependListener('request', (_request, reply) => {
      reply.shouldKeepAlive = false;
    });
    httpServer.close(() => process.exit(0));
    setTimeout(() => process.exit(0), MAX_GOODBYE_MS).unref();
  }

  // The last one comes when the terminal of the process is closed.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, endOnSignal);
  endWithLauncher();
  process.on('exit', () => {
    if (isShuttingDown) return;
    logger.info('Process exiting - cleaning up live streams...');
    stopServices();
  });
}
