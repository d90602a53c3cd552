/*
 * Describes the Python quote script to the shared script stream: which interpreter and arguments
 * start it, and what happens to its error output. The handlers pass through untouched.
 */
import { createLogger } from '../../platform/logger';
import type { RealtimeStream, RealtimeStreamHandlers } from '../types';
import { readYahooStreamConfig } from './config';
import { createScriptStream } from './script-stream';
import { YAHOO_STREAM_SCRIPT } from './yahoo';
import { createYahooPythonFinder } from './yahoo-python';

const logger = createLogger('YahooFinanceStream');
/**
 * Shared by the streams created here, so an interpreter found for one serves the next.
 */
const findYahooPython = createYahooPythonFinder(YAHOO_STREAM_SCRIPT);

/** Quotes from Yahoo Finance. */
export function createYahooRealtimeStream(handlers: RealtimeStreamHandlers): RealtimeStream {
  return createScriptStream(
    {
      name: 'YF',
      script: YAHOO_STREAM_SCRIPT,
      sendsBarSize: false,
      async prepare() {
        const { address, isDebugging } = readYahooStreamConfig();
        const args = address ? ['--url', address] : [];
        if (isDebugging) args.push('--debug');
        return { interpreter: await findYahooPython(), args };
      },
      // Logged only while debugging; blank output is dropped.
      onErrorOutput(text) {
        if (readYahooStreamConfig().isDebugging && text.trim()) logger.warn(text.trim());
      },
    },
    handlers,
  );
}
