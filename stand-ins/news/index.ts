import { createServer } from 'node:http';
import express from 'express';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';
import { createFaults, createMarket, type Market } from '../market-feed';
import { FEED_PATHS, feedRoutes } from './feeds';
import { createXSite } from './x-site';

interface NewsStandInOptions {
  /** The market whose prices the stories report. */
  market?: Market;
  /** For machines without a display: signs in to X without a window or a click. */
  signsInByItself?: boolean;
  now?: () => number;
}

/** A local version of five news feeds and of X. `environment` makes the news worker use them. */
export async function startNewsStandIn({
  market = createMarket({ alwaysOpen: true }),
  signsInByItself = false,
  now = Date.now,
}: NewsStandInOptions = {}) {
  const faults = createFaults();
  const x = createXSite({ market, now, signsInByItself });
  const app = express();
  app.use('/feeds', faults.handler);
  app.use(feedRoutes(market, now));
  app.use(x.router);
  const server = createServer(app);
  const url = `http://127.0.0.1:${await listenOnLoopback(server, 0)}`;

  return {
    url,
    environment: {
      REALTIME_NEWS_FEED_URLS: FEED_PATHS.map((path) => `${url}${path}`).join(','),
      X_BASE_URL: url,
      X_LOGIN_WITHOUT_WINDOW: signsInByItself ? '1' : '',
    },
    /** Makes one more request for a feed fail. */
    failNextFeed: faults.failNext,
    revokeXSession: x.revokeSession,
    stop: () => closeNow(server),
  };
}

export type NewsStandIn = Awaited<ReturnType<typeof startNewsStandIn>>;
