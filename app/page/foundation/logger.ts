/* eslint-disable no-console -- the one place of page code that writes to the console */
type Write = (message: string, ...details: unknown[]) => void;

export interface Logger {
  info: Write;
  warn: Write;
  error: Write;
}

/** Writes plain lines that begin with the tag: `[Auth] Sign-in …`. */
export function createLogger(tag: string): Logger {
  // A separate argument, so that the console never treats a message as a format string.
  const prefix = `[${tag}]`;
  return {
    info: (message, ...details) => console.info(prefix, message, ...details),
    warn: (message, ...details) => console.warn(prefix, message, ...details),
    error: (message, ...details) => console.error(prefix, message, ...details),
  };
}
