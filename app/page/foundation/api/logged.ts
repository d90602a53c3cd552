import { createLogger } from '../logger';

const logger = createLogger('API');

/** Leaves a line in the console when the call fails, and passes the failure on. */
export async function logged<Reply>(message: string, call: Promise<Reply>): Promise<Reply> {
  try {
    return await call;
  } catch (error) {
    logger.error(message, error);
    throw error;
  }
}
