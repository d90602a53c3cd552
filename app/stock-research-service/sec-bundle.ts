/** A company's record, filings and fundamentals from SEC EDGAR. */
import { writeJsonFile } from '../platform/files';
import { AppError, NotFoundError } from '../shared/errors';
import type {
  ResearchCompany,
  ResearchFiling,
  ResearchFundamentals,
} from '../shared/research-snapshots';
import { isRecord, readList, readText } from '../shared/value-readers';
import type { ResearchConfig } from './config';
import { readJsonCache, researchCachePath, writeJsonCache, type Cached } from './json-cache';
import {
  fetchJsonWithTimeout,
  secAccessionUrl,
  secCompanyFactsUrl,
  secSubmissionsUrl,
  secTickersUrl,
} from './sec-client';
import { buildResearchFundamentals } from './sec-facts';

type Fields = Record<string, unknown>;

const TICKER_LIST_TTL_MS = 86_400_000;
const FILING_FORMS = ['10-K', '10-Q', '8-K'];
const MAX_FILINGS = 15;

interface ResearchSecBundle {
  appVersion: string;
  company: ResearchCompany;
  filings: ResearchFiling[];
  /** Null for a filer without company facts, such as a fund. */
  fundamentals: ResearchFundamentals | null;
  raw: { submissionsFetchedAt: string; companyFactsFetchedAt: string };
}

/**
 * The list is an object whose values are the listings. Values without `cik_str` are dropped, so an
 * unexpected reply yields an empty array.
 */
const listingsOf = (list: Fields) =>
  Object.values(list)
    .filter(isRecord)
    .filter((listing) => 'cik_str' in listing);

async function findListing(config: ResearchConfig, symbol: string, forceRefresh: boolean) {
  const file = researchCachePath(config, 'sec_company_tickers');
  let list = forceRefresh ? null : (await readJsonCache<Fields>(file, TICKER_LIST_TTL_MS))?.value;
  if (!list) {
    const { sec } = config;
    // A reply without a single listing is rejected before the write, so it can't replace the
    // stored list.
    list = await fetchJsonWithTimeout(secTickersUrl(sec), sec, (got) => listingsOf(got).length > 0);
    await writeJsonFile(file, list);
  }
  // The SEC writes share classes with a hyphen: BRK-B.
  const ticker = symbol.replace('.', '-');
  // Only the listed ticker is put in upper case; `symbol` must already be so.
  const listing = listingsOf(list).find((one) => readText(one['ticker']).toUpperCase() === ticker);
  if (!listing) {
    throw new AppError(
      `SEC CIK mapping not found for ${symbol}. The SEC's list of companies doesn't have this symbol; most funds are missing there.`,
    );
  }
  // The submissions and company facts addresses need ten digits: 1234 becomes 0000001234.
  return { cik: readText(listing['cik_str']).padStart(10, '0'), title: readText(listing['title']) };
}

/**
 * Filings arrive as parallel columns: the same index in `form`, `filingDate` and the others
 * belongs to one filing. The forms are filtered before the cut, so the limit of 15 counts only
 * wanted ones. The match is exact, which leaves out amendments such as 10-K/A.
 */
function getLatestSecFilings({ sec }: ResearchConfig, { cik, filings }: Fields): ResearchFiling[] {
  const recent = isRecord(filings) && isRecord(filings['recent']) ? filings['recent'] : {};
  return readList(recent['form'])
    .map((_, index) => {
      const cell = (column: string) => readText(readList(recent[column])[index]);
      return {
        form: cell('form'),
        accessionNumber: cell('accessionNumber'),
        filingDate: cell('filingDate'),
        reportDate: cell('reportDate'),
        primaryDocument: cell('primaryDocument'),
        description: cell('primaryDocDescription'),
        url: secAccessionUrl(sec, readText(cik), cell('accessionNumber'), cell('primaryDocument')),
      };
    })
    .filter(({ form, accessionNumber }) => accessionNumber && FILING_FORMS.includes(form))
    .slice(0, MAX_FILINGS);
}

/** Without submissions, this is the record of a symbol unknown to the SEC. */
export function describeCompany(
  symbol: string,
  listing?: { cik: string; title: string },
  submissions: Fields = {},
): ResearchCompany {
  const text = (name: string) => readText(submissions[name]) || null;
  const texts = (name: string) => readList(submissions[name]).map(readText).filter(Boolean);
  // The name falls back from the submissions to the listing's title and then to the symbol. An
  // empty `tickers` list stays empty; only a missing one is replaced by the symbol.
  return {
    symbol,
    cik: listing?.cik ?? null,
    name: text('name') || listing?.title || symbol,
    sic: text('sic'),
    sicDescription: text('sicDescription'),
    tickers: Array.isArray(submissions['tickers']) ? texts('tickers') : [symbol],
    exchanges: texts('exchanges'),
    entityType: text('entityType'),
    fiscalYearEnd: text('fiscalYearEnd'),
  };
}

type SecBundleLoad = Promise<Cached<ResearchSecBundle>>;

/**
 * Holds loads only while they run. Finished results are found in the cache file, and a failed load
 * is not remembered, so the next request tries again.
 */
const runningLoads = new Map<string, SecBundleLoad>();

/** Joins a load in progress: the page asks for both snapshots of a symbol at once. */
export function fetchResearchSecBundle(
  config: ResearchConfig,
  symbol: string,
  forceRefresh: boolean,
): SecBundleLoad {
  // The flag is part of the key, so a forced request never joins a load that may answer from the
  // cache.
  const key = `${symbol} ${forceRefresh}`;
  const running = runningLoads.get(key);
  if (running) return running;
  const load = loadSecBundle(config, symbol, forceRefresh).finally(() => runningLoads.delete(key));
  // Nothing is awaited between the lookup and this line, so two callers can't both start a load
  // for one key.
  runningLoads.set(key, load);
  return load;
}

async function loadSecBundle(
  config: ResearchConfig,
  symbol: string,
  forceRefresh: boolean,
): SecBundleLoad {
  const { sec, appVersion } = config;
  const file = researchCachePath(config, `sec_${symbol}`);
  const stored = !forceRefresh && (await readJsonCache<ResearchSecBundle>(file, sec.cacheTtlMs));
  // A bundle holds derived figures, so one from another app version is rebuilt even if it is
  // recent.
  if (stored && stored.value.appVersion === appVersion) {
    return { ...stored.value, cache: stored.cache };
  }

  // The listing comes first because both requests below need its CIK.
  const listing = await findListing(config, symbol, forceRefresh);
  const [submissions, companyFacts] = await Promise.all([
    fetchJsonWithTimeout(secSubmissionsUrl(sec, listing.cik), sec, (got) => 'cik' in got),
    fetchJsonWithTimeout(
      secCompanyFactsUrl(sec, listing.cik),
      sec,
      (got) => 'cik' in got || 'facts' in got,
    ).catch((error: unknown) => {
      // Only a 404 means that there are no company facts. Any other failure rejects the whole load
      // before the write, so a passing error isn't cached as missing fundamentals.
      if (error instanceof NotFoundError) return null;
      throw error;
    }),
  ]);
  const fetchedAt = new Date().toISOString();
  return writeJsonCache(file, {
    appVersion,
    company: describeCompany(symbol, listing, submissions),
    filings: getLatestSecFilings(config, submissions),
    fundamentals: companyFacts && buildResearchFundamentals(companyFacts),
    raw: { submissionsFetchedAt: fetchedAt, companyFactsFetchedAt: fetchedAt },
  });
}
