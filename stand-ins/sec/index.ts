/*
 * Answers the lookups of an EDGAR client from one list of filers built at the start: the ticker
 * list yields the CIKs, by which submissions and company facts are then requested. Filings and
 * facts are computed for each request, so they follow the given clock. The order of the handlers
 * matters. Archive pages come before the fault handler and the user-agent check, the data routes
 * come after both, and whatever they pass on ends in the XML 404.
 */
import { createServer } from 'node:http';
import express from 'express';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';
import { companyOf, createFaults, createMarket, listedStocks } from '../market-feed';
import { listFacts, listRecentFilings } from './books';

const FIRST_CIK = 900_001;

/** Reports annually in its own currency, as a foreign issuer. */
const FOREIGN_FILER = 'TSM';

/**
 * A local version of SEC EDGAR for the market feed's companies. `environment` makes the app use it.
 */
export async function startSecStandIn({ market = createMarket(), now = Date.now } = {}) {
  // As in reality, SPY is listed but has no company facts, and most funds are missing.
  const filers = [...listedStocks, 'SPY'].map((symbol, index) => {
    const instrument = market.find(symbol)!;
    // Numbers follow the order of the list, so inserting a stock shifts the CIKs after it. Padding
    // gives the ten digits used in file names: 900001 becomes 0000900001.
    const cik = String(FIRST_CIK + index).padStart(10, '0');
    return { cik, symbol, name: instrument.name, company: companyOf(instrument) };
  });
  const findFiler = (file: string) => filers.find(({ cik }) => file === `CIK${cik}.json`);

  const faults = createFaults();
  const app = express();
  app.get('/Archives/*path', (_, response) => {
    response.type('text').send('A filing of the demo. The real app opens it at the SEC.');
  });
  app.use(faults.handler, (request, response, next) => {
    // Requires a name without parentheses, a space and a contact with an @ sign. A usual browser
    // agent has parentheses and is refused, as is a missing header.
    if (/^[^()]+ \S+@\S+$/.test(request.get('user-agent') ?? '')) next();
    else response.status(403).type('html').send('<h1>Undeclared Automated Tool</h1>');
  });
  app.get('/files/company_tickers.json', (_, response) => {
    const listings = filers.map(({ cik, symbol, name }) => ({
      cik_str: Number(cik),
      ticker: symbol,
      title: name,
    }));
    // The entries of an array are pairs of index and item, so the result is an object with the
    // keys "0", "1" and so on, not a list.
    response.json(Object.fromEntries(listings.entries()));
  });
  app.get('/submissions/:file', ({ params }, response, next) => {
    const filer = findFiler(params.file);
    // Without an answer here, the request falls through to the 404 at the end.
    if (!filer) return next();
    response.json({
      cik: filer.cik,
      name: filer.name,
      entityType: 'operating',
      sic: '9995',
      sicDescription: filer.company?.industry ?? '',
      tickers: [filer.symbol],
      exchanges: ['Nasdaq'],
      fiscalYearEnd: '1231',
      filings: {
        recent: filer.symbol === FOREIGN_FILER ? {} : listRecentFilings(filer.cik, now()),
      },
    });
  });
  app.get('/api/xbrl/companyfacts/:file', ({ params }, response, next) => {
    const filer = findFiler(params.file);
    // A filer without company data is treated like an unknown file, although its submissions are
    // served.
    if (!filer?.company) return next();
    const facts =
      filer.symbol === FOREIGN_FILER
        ? { 'ifrs-full': {} }
        : listFacts(filer.cik, filer.company, now());
    response.json({ cik: Number(filer.cik), facts });
  });
  app.use((_, response) => {
    response.status(404).type('xml').send('<Error><Code>NoSuchKey</Code></Error>');
  });

  const server = createServer(app);
  // Port 0 lets the system choose a free one, so several instances can run side by side. The
  // address is known only after listening has begun.
  const url = `http://127.0.0.1:${await listenOnLoopback(server, 0)}`;
  return {
    environment: { SEC_WEB_BASE_URL: url, SEC_DATA_BASE_URL: url },
    failNext: faults.failNext,
    stop: () => closeNow(server),
  };
}
