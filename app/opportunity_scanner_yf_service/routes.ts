import type { Express, Request, RequestHandler } from 'express';
import { sendFailure } from '../platform/send-failure';
import { errorMessage } from '../shared/errors';
import type { ScannerConfigEcho } from '../shared/scanner';
import { readList, toBooleanFlag } from '../shared/value-readers';
import { DEFAULT_CANDIDATE_LIMIT, DEFAULT_DEEP_LIMIT, logger } from './config';
import { applyScannerFilters, parseScannerFilters } from './filters';
import type { ScannerService } from './service';
import type { ScannerAnswer } from './types';

const ORIGIN = { provider: 'yf', source: 'opportunity_scanner_yf' };

const readRefresh = ({ query }: Request) => ({
  forceRefresh: toBooleanFlag(query['forceRefresh']),
});

function describeAnswer(answer: ScannerAnswer) {
  return {
    provider: answer['provider'] ?? ORIGIN.provider,
    source: answer['source'] ?? ORIGIN.source,
    cache: answer.cache,
    warnings: readList(answer['warnings']),
    timestamp: answer['timestamp'],
    serverTimestamp: new Date().toISOString(),
  };
}

/** Sends what `build` returns, or a 500 with the route's own texts. */
function route(
  { title, ...failure }: { title: string; mode?: string; error: string },
  build: (request: Request) => Promise<object>,
): RequestHandler {
  return async (request, response) => {
    try {
      response.json(await build(request));
    } catch (error) {
      const details = errorMessage(error, failure.error);
      const timestamp = new Date().toISOString();
      const body = { ...failure, details, ...ORIGIN, timestamp };
      sendFailure(response, error, { logger, title, status: 500, body });
    }
  };
}

export function registerScannerRoutes(application: Express, scanner: ScannerService): void {
  const { defaults } = scanner;
  const configDefaults: ScannerConfigEcho = {
    ...defaults,
    candidateLimit: defaults.scannerRows || DEFAULT_CANDIDATE_LIMIT,
    deepLimit: defaults.deepLimit || DEFAULT_DEEP_LIMIT,
    includeExtended: false,
  };

  async function scan({ query }: Request) {
    const filters = parseScannerFilters(query, defaults);
    const answer = await scanner.invoke(filters);
    const marketSession = answer['marketSession'] ?? null;
    const common = { filters, marketSession, configDefaults, ...describeAnswer(answer) };
    if (!Array.isArray(answer['data'])) return { ...answer, ...common };
    const data = applyScannerFilters(answer['data'], filters);
    const summaryOnly = Boolean(answer['summaryOnly']);
    return { success: true, mode: 'scan', count: data.length, data, summaryOnly, ...common };
  }

  async function detail(request: Request) {
    const symbol = request.params['symbol'] as string;
    const answer = await scanner.invokeDetail(symbol, readRefresh(request));
    return {
      success: true,
      mode: 'detail',
      found: answer['found'] !== false && Boolean(answer['data']),
      symbol: answer['symbol'] ?? symbol,
      data: answer['data'] ?? null,
      ...describeAnswer(answer),
    };
  }

  async function overview(request: Request) {
    const answer = await scanner.invokeMarketOverview(readRefresh(request));
    return {
      success: true,
      mode: 'market-overview',
      pricedAt: answer['pricedAt'] ?? null,
      indices: readList(answer['indices']),
      capitalFlow: readList(answer['capitalFlow']),
      macro: readList(answer['macro']),
      sectors: readList(answer['sectors']),
      breadth: answer['breadth'] ?? null,
      intradayPulse: answer['intradayPulse'] ?? null,
      breadthTrend: answer['breadthTrend'],
      marketSession: answer['marketSession'] ?? null,
      ...describeAnswer(answer),
    };
  }

  application.get(
    '/api/scanner/scan',
    route({ title: 'Error running scan:', error: 'Failed to run opportunity scanner' }, scan),
  );
  application.get(
    '/api/scanner/detail/:symbol',
    route(
      {
        title: 'Error loading scanner detail:',
        mode: 'detail',
        error: 'Failed to load scanner detail',
      },
      detail,
    ),
  );
  application.get(
    '/api/market/overview',
    route(
      {
        title: 'Error building market overview:',
        mode: 'market-overview',
        error: 'Failed to build market overview',
      },
      overview,
    ),
  );
}
