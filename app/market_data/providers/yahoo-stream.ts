import { createLogger } from '../../platform/logger';
import type { RealtimeStream, RealtimeStreamHandlers } from '../types';
import { readYahooStreamConfig } from './config';
import { createScriptStream } from './script-stream';
import { YAHOO_STREAM_SCRIPT } from './yahoo';
import { createYahooPythonFinder } from './yahoo-python';

const logger = createLogger('YahooFinanceStream');
const python = createYahooPythonFinder(YAHOO_STREAM_SCRIPT);

/**
 * Call once when the server starts listening. A stream that starts before this has finished
 * searches by itself, which blocks the whole app.
 */
export const prepareYahooRealtimeStreams = python.prepare;

/** Quotes from Yahoo Finance. */
export function createYahooRealtimeStream(handlers: RealtimeStreamHandlers): RealtimeStream {
  return createScriptStream(
    {
      name: 'YF',
      script: YAHOO_STREAM_SCRIPT,
      sendsBarSize: false,
      prepare() {
        const { address, isDebugging } = readYahooStreamConfig();
        const args = address ? ['--url', address] : [];
        if (isDebugging) args.push('--debug');
        return { interpreters: [python.find()], args };
      },
      onErrorOutput(text) {
        if (readYahooStreamConfig().isDebugging && text.trim()) logger.warn(text.trim());
      },
    },
    handlers,
  );
}
