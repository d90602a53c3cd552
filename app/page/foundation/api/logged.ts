import { createLogger } from '../logger';

const logger = createLogger('API');

/** Logs the error when the call fails, and rethrows it. */
export async function logged<Reply>(message: string, call: Promise<Reply>): Promise<Reply> {
  try {
    return await call;
  } catch (error) {
    logger.error(message, error);
    throw error;
  }
}
