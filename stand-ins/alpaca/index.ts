import { createServer } from 'node:http';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';
import { createControlledAccount, type AccountOptions } from './controls';

interface AlpacaOptions extends AccountOptions {
  /** Defaults to a free port. */
  port?: number;
}

const lookEveryMs = 250;

/**
 * A local version of Alpaca's trading API, with play money and the market feed's prices.
 * `environment` makes the app use it.
 */
export async function startAlpacaStandIn({ port = 0, ...options }: AlpacaOptions = {}) {
  const account = createControlledAccount(options);
  const server = createServer(account.application);
  const url = `http://127.0.0.1:${await listenOnLoopback(server, port)}`;
  const timer = setInterval(account.look, lookEveryMs);

  return {
    ...account,
    url,
    environment: {
      ALPACA_BASE_URL: url,
      ALPACA_API_KEY_ID: account.keys.keyId,
      ALPACA_API_SECRET_KEY: account.keys.secretKey,
    },

    async stop(): Promise<void> {
      clearInterval(timer);
      await closeNow(server);
    },
  };
}

export type AlpacaStandIn = Awaited<ReturnType<typeof startAlpacaStandIn>>;
