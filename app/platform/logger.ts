/* eslint-disable no-console -- the one place of server and desktop code that writes to the console */
export type Logger = Record<'info' | 'warn' | 'error', (message: string, ...details: unknown[]) => void>;

/** Writes plain lines that begin with the tag: `[Settings] Could not read …`. */
export function createLogger(tag: string): Logger {
  const prefix = `[${tag}]`;
  return {
    info: (message, ...details) => console.info(prefix, message, ...details),
    warn: (message, ...details) => console.warn(prefix, message, ...details),
    error: (message, ...details) => console.error(prefix, message, ...details),
  };
}
