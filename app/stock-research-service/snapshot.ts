/** The research snapshot: SEC data, market figures and news. A source that fails is a warning. */
import type { RequestHandler } from 'express';
import { writeJsonFile } from '../platform/files';
import { createLogger } from '../platform/logger';
import { errorMessage, InvalidInputError } from '../shared/errors';
import type {
  ResearchFiling,
  ResearchSnapshot,
  ResearchSource,
} from '../shared/research-snapshots';
import { normalizeSymbol } from '../shared/symbols';
import { toBooleanFlag } from '../shared/value-readers';
import type { ResearchConfig } from './config';
import { researchCachePath } from './json-cache';
import { fetchResearchMarketBundle } from './market-bundle';
import { getResearchNewsItems } from './news';
import { createScannerResultsReader, type ScannerResultsReader } from './scanner-results';
import { describeCompany, fetchResearchSecBundle } from './sec-bundle';
import { secCompanyFactsUrl, secSubmissionsUrl } from './sec-client';
import type { ResearchServices } from './types';

const logger = createLogger('Research');
const MAX_SYMBOL_LENGTH = 15;
const MAX_FILING_SOURCES = 8;
const REPORT_FORMS = ['10-Q', '10-K'];

interface SnapshotRequest {
  symbol: string;
  forceRefresh: boolean;
  withMarket: boolean;
}

type SecFigures = Pick<ResearchSnapshot, 'filings' | 'fundamentals'>;

const isValidResearchSymbol = ({ length }: string) => length > 0 && length <= MAX_SYMBOL_LENGTH;

function buildResearchSources(
  { sec }: ResearchConfig,
  { company: { cik, name }, filings, news }: Pick<ResearchSnapshot, 'company' | 'filings' | 'news'>,
): ResearchSource[] {
  const sources: ResearchSource[] = [];
  const add = (sourceType: ResearchSource['sourceType'], title: string, url: string | null) => {
    if (url) sources.push({ title, url, sourceType });
  };
  add('sec_submissions', `${name} SEC submissions`, cik && secSubmissionsUrl(sec, cik));
  add('sec_companyfacts', `${name} SEC company facts`, cik && secCompanyFactsUrl(sec, cik));
  for (const { form, filingDate, url } of filings.slice(0, MAX_FILING_SOURCES)) {
    add('sec_filing', `${form} filed ${filingDate}`, url);
  }
  for (const { title, url } of news.items) add('news', title, url);
  return sources;
}

/** The report of the latest quarter: a 10-K may hold the fourth. */
export function findResultsFiling({ filings, fundamentals }: SecFigures): ResearchFiling | null {
  const reports = filings.filter(({ form }) => REPORT_FORMS.includes(form));
  const periodEnd = fundamentals?.latestQuarter.periodEnd;
  if (periodEnd) return reports.find(({ reportDate }) => reportDate === periodEnd) ?? null;
  return reports[0] ?? filings[0] ?? null;
}

type SnapshotServices = ResearchServices & { readScannerResults: ScannerResultsReader };

async function buildResearchSnapshot(
  services: SnapshotServices,
  { symbol, forceRefresh, withMarket }: SnapshotRequest,
): Promise<ResearchSnapshot> {
  const { config } = services;
  const generatedAt = new Date().toISOString();
  const [secResult, marketResult] = await Promise.allSettled([
    fetchResearchSecBundle(config, symbol, forceRefresh),
    withMarket ? fetchResearchMarketBundle(services, symbol, forceRefresh) : null,
  ]);
  const warnings: string[] = [];
  function unwrap<Bundle>(label: string, result: PromiseSettledResult<Bundle>) {
    if (result.status === 'fulfilled') return result.value;
    warnings.push(`${label} data unavailable: ${errorMessage(result.reason, 'unknown')}`);
    return null;
  }
  const sec = unwrap('SEC', secResult);
  const market = unwrap('Market', marketResult);
  if (sec && !sec.fundamentals) {
    warnings.push(`The SEC has no company figures for ${symbol}, as for most funds.`);
  }

  const company = sec?.company ?? describeCompany(symbol);
  const filings = sec?.filings ?? [];
  const news = getResearchNewsItems(services, symbol);
  const snapshot: ResearchSnapshot = {
    success: true,
    symbol,
    generatedAt,
    company,
    market: market?.market ?? { symbol, source: 'unavailable', snapshot: {}, dailyBars: [] },
    fundamentals: sec?.fundamentals ?? null,
    earnings: {
      latestResultsFiling: sec && findResultsFiling(sec),
      latestQuarter: sec?.fundamentals?.latestQuarter ?? null,
    },
    filings,
    news,
    sources: buildResearchSources(config, { company, filings, news }),
    cache: {
      sec: sec?.cache ?? null,
      market: market?.cache ?? null,
      news: { fromCache: true, isStale: false, updatedAt: news.updatedAt },
    },
    warnings: [...warnings, ...(market?.warnings ?? [])],
  };
  if (withMarket) await writeJsonFile(researchCachePath(config, `snapshot_${symbol}`), snapshot);
  return snapshot;
}

/** Without the market's figures, the reply doesn't wait for their slower sources. */
export function handleResearchSnapshotRequest(
  services: ResearchServices,
  { withMarket }: Pick<SnapshotRequest, 'withMarket'>,
): RequestHandler {
  const readScannerResults = createScannerResultsReader(services.config.scannerResultsFile);
  return async ({ params, query }, response) => {
    const symbol = normalizeSymbol(params['symbol']);
    if (!isValidResearchSymbol(symbol)) {
      throw new InvalidInputError('symbol must be a valid ticker-like string');
    }
    try {
      const forceRefresh = toBooleanFlag(query['forceRefresh']);
      const request = { symbol, forceRefresh, withMarket };
      response.json(await buildResearchSnapshot({ ...services, readScannerResults }, request));
    } catch (cause) {
      const details = errorMessage(cause, 'unknown');
      logger.error(`Failed to build snapshot for ${symbol}:`, details);
      const error = 'Failed to build stock research snapshot';
      response.status(500).json({ success: false, symbol, error, details });
    }
  };
}
