import { startMarketFeedStandIn } from '../../stand-ins/market-feed';
import { openBrowser } from './browser';
import { startServer, type ServerOptions } from './server';

/** Starts the built server, a market for it and a browser. */
export async function startAppInBrowser(
  market: Parameters<typeof startMarketFeedStandIn>[0] = {},
  { env, ...options }: ServerOptions = {},
) {
  const feed = await startMarketFeedStandIn(market);
  const server = await startServer({ ...options, env: { ...feed.environment, ...env } });
  const browser = await openBrowser();
  async function stop(): Promise<void> {
    await browser.close();
    await server.stop();
    await feed.stop();
  }
  return { feed, server, browser, stop };
}
