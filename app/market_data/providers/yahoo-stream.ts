import { createLogger } from '../../platform/logger';
import type { RealtimeStream, RealtimeStreamHandlers } from '../types';
import { readYahooStreamConfig } from './config';
import { createScriptStream } from './script-stream';
import { YAHOO_STREAM_SCRIPT } from './yahoo';
import { createYahooPythonFinder } from './yahoo-python';

const logger = createLogger('YahooFinanceStream');
const python = createYahooPythonFinder(YAHOO_STREAM_SCRIPT);

/**
 * To be called once, when the server begins to listen. A stream that is started before the answer
 * is there has to wait for it, and the whole app with it.
 */
export const prepareYahooRealtimeStreams = python.prepare;

/** Quotes of Yahoo Finance. */
export function createYahooRealtimeStream(handlers: RealtimeStreamHandlers): RealtimeStream {
  return createScriptStream(
    {
      name: 'YF',
      script: YAHOO_STREAM_SCRIPT,
      tellsBarSize: false,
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
