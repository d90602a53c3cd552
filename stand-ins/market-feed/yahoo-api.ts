/**
 * Yahoo's screeners, quotes, summaries and search. Those that need a cookie and a crumb in reality
 * need them here.
 */
import { json, Router, type Request, type RequestHandler } from 'express';
import { readText } from '../../app/shared/value-readers';
import { companyOf } from './companies';
import { listedStocks, yahooQuoteTypes } from './instruments';
import type { Market } from './market';
import { describeNews, describeQuote, describeSummary, type YahooQuote } from './yahoo-records';

const cookie = 'A3=local-session';
/** Contains a slash, which clients must encode. */
const crumb = 'kq3/Zx81bTe';
const maxScreenerRows = 250;

const capOf = ({ marketCap = 0 }: YahooQuote) => marketCap;
const changeOf = (quote: YahooQuote) => quote.regularMarketChangePercent;
const volumeOf = (quote: YahooQuote) => quote.regularMarketVolume;
const isSmall = (quote: YahooQuote) => capOf(quote) < 2e9;

/** The stocks of each screener, and how it ranks them. */
const screeners: Record<string, [(quote: YahooQuote) => boolean, (quote: YahooQuote) => number]> = {
  most_actives: [(quote) => !isSmall(quote) && volumeOf(quote) > 5e6, volumeOf],
  day_gainers: [(quote) => !isSmall(quote) && changeOf(quote) > 3, changeOf],
  day_losers: [(quote) => !isSmall(quote) && changeOf(quote) < -2.5, (quote) => -changeOf(quote)],
  growth_technology_stocks: [(quote) => capOf(quote) > 1e11, volumeOf],
  undervalued_large_caps: [(quote) => capOf(quote) > 1e10 && capOf(quote) < 1e11, volumeOf],
  small_cap_gainers: [(quote) => isSmall(quote) && changeOf(quote) > 0, changeOf],
  aggressive_small_caps: [isSmall, volumeOf],
};

const failure = (envelope: string, code: string, description: string) => ({
  [envelope]: { result: null, error: { code, description } },
});
const hasCookie = (request: Request) => request.get('cookie')?.includes(cookie) ?? false;

const requireCrumb: RequestHandler = (request, response, next) => {
  if (hasCookie(request) && request.query['crumb'] === crumb) next();
  else response.status(401).json(failure('finance', 'Unauthorized', 'Invalid Crumb'));
};

export function yahooApiRoutes(market: Market, now: () => number, extraStocks: string[]): Router {
  const router = Router();
  const find = (symbol: unknown) => market.find(readText(symbol).toUpperCase());
  const quotesOf = (symbols: string[]) =>
    symbols.flatMap((symbol) => find(symbol) ?? []).map((one) => describeQuote(market, one, now()));

  function screen([accepts, rank]: (typeof screeners)[string], offset: number, size: number) {
    const all = quotesOf([...listedStocks, ...extraStocks])
      .filter(accepts)
      .sort((a, b) => rank(b) - rank(a));
    const quotes = all.slice(offset, offset + Math.min(size, maxScreenerRows));
    return { finance: { result: [{ total: all.length, quotes }], error: null } };
  }

  router.use(['/v1', '/v7', '/v10', '/ws'], (request, response, next) => {
    if (request.get('user-agent') === 'Mozilla/5.0') next();
    else response.status(429).type('text').send('Too Many Requests');
  });
  router.get('/', (_, response) => {
    response.status(404).set('Set-Cookie', `${cookie}; Path=/`).type('html').send('Not Found');
  });
  router.get('/v1/test/getcrumb', (request, response) => {
    if (hasCookie(request)) response.type('text').send(crumb);
    else response.status(401).json(failure('finance', 'Unauthorized', 'Invalid Cookie'));
  });
  router.get('/v1/finance/screener/predefined/saved', ({ query }, response) => {
    const screener = screeners[readText(query['scrIds'])];
    if (screener) response.json(screen(screener, 0, Number(query['count'] ?? 25)));
    else response.status(404).json(failure('finance', 'Not Found', 'Unknown screener'));
  });
  // Ignores the query and returns the largest companies by market cap.
  router.post('/v1/finance/screener', requireCrumb, json(), (request, response) => {
    const { offset = 0, size = 25 } = request.body as { offset?: number; size?: number };
    response.json(screen([(quote) => !isSmall(quote), capOf], offset, size));
  });
  router.get('/v7/finance/quote', requireCrumb, ({ query }, response) => {
    const symbols = readText(query['symbols']).split(',');
    if (symbols.length > 64)
      response.status(400).json(failure('finance', 'Bad Request', 'Too many symbols'));
    else response.json({ quoteResponse: { result: quotesOf(symbols), error: null } });
  });
  router.get('/v10/finance/quoteSummary/:symbol', requireCrumb, ({ params, query }, response) => {
    const instrument = find(params['symbol']);
    const price = instrument && describeQuote(market, instrument, now()).regularMarketPrice;
    const wanted = readText(query['modules']).split(',');
    const modules = Object.entries(price ? describeSummary(instrument, price, now()) : {}).filter(
      ([name]) => wanted.includes(name),
    );
    if (modules.length > 0)
      response.json({ quoteSummary: { result: [Object.fromEntries(modules)], error: null } });
    else
      response.status(404).json(failure('quoteSummary', 'Not Found', 'No fundamentals data found'));
  });
  router.get(
    '/ws/fundamentals-timeseries/v1/finance/timeseries/:symbol',
    ({ params }, response) => {
      const instrument = find(params['symbol']);
      const company = instrument && companyOf(instrument);
      const series = company
        ? { trailingPegRatio: [{ reportedValue: { raw: 2.5 - 5 * company.growth } }] }
        : {};
      response.json({ timeseries: { result: [series], error: null } });
    },
  );
  router.get('/v1/finance/search', ({ query }, response) => {
    const instrument = find(query['q']);
    if (!instrument) return void response.json({ quotes: [], news: [] });
    const { sector, industry } = companyOf(instrument) ?? {};
    response.json({
      quotes: [
        {
          symbol: instrument.symbol,
          quoteType: yahooQuoteTypes[instrument.kind],
          sector,
          industry,
        },
      ],
      news: describeNews(instrument, now()).slice(0, Number(query['newsCount'] ?? 8)),
    });
  });
  return router;
}
