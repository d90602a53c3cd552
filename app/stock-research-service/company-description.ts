/** A short description of a company, written by Codex and cached for 30 days. */
import path from 'node:path';
import type { RequestHandler } from 'express';
import { RESEARCH_CACHE_DIR, sanitizeResearchSymbol } from '../briefings';
import { replaceFile } from '../platform/files';
import { createLogger } from '../platform/logger';
import type { CompanyDescriptionRecord } from '../shared/company-descriptions';
import { errorMessage, InvalidInputError } from '../shared/errors';
import { isRecent } from '../shared/recency';
import { readText } from '../shared/value-readers';
import { writeOverview } from '../symbol-analysis';
import { readStoredRecord } from './json-cache';
import type { ResearchServices } from './types';

const logger = createLogger('CompanyDesc');

/**
 * The symbol becomes a directory name, so it must have gone through sanitizeResearchSymbol first,
 * as the request handler does.
 */
const companyDescCachePath = (symbol: string) =>
  path.join(RESEARCH_CACHE_DIR, symbol, 'company_description.json');

/**
 * Age is counted from the generatedAt stored in the record, not from the file's own time. A
 * missing or expired record gives null.
 */
async function loadCachedCompanyDescription(symbol: string, ttlMs: number) {
  const record = await readStoredRecord<CompanyDescriptionRecord>(companyDescCachePath(symbol));
  return record && isRecent(Date.parse(record.generatedAt), ttlMs, Date.now()) ? record : null;
}

/**
 * A failed write is only logged, so the caller can still reply with the new text.
 */
async function persistCompanyDescription(record: CompanyDescriptionRecord): Promise<void> {
  try {
    await replaceFile(companyDescCachePath(record.symbol), JSON.stringify(record, null, 2));
  } catch (error) {
    logger.warn('Failed to persist:', errorMessage(error, 'unknown'));
  }
}

/**
 * Without a company name the symbol stands in for it, and the SIC sentence is left out when there
 * is no classification. The record is dated after the text arrives, so its lifetime doesn't
 * include the time spent writing it.
 */
async function generateCompanyDescription(
  { aiIntegrationService }: ResearchServices,
  symbol: string,
  companyName: string,
  sicDescription: string,
): Promise<CompanyDescriptionRecord> {
  const prompt = [
    `In exactly 2-3 factual, concise sentences, describe what ${companyName || symbol} (${symbol}) does:`,
    'its main products or services, its industry, and why investors watch it.',
    'Reply with the description text only.',
    ...(sicDescription ? [`Its SIC classification is: ${sicDescription}.`] : []),
  ].join(' ');
  const { text } = await writeOverview(aiIntegrationService, {
    provider: 'codex',
    prompt,
    capability: 'company.description',
    metadata: { symbol },
  });
  return { symbol, description: text.trim(), generatedAt: new Date().toISOString() };
}

/**
 * The cache is looked up by symbol alone, so companyName and sicDescription matter only when a new
 * text is written. An invalid symbol is thrown outside the try block and so doesn't become the 500
 * reply below.
 */
export function handleCompanyDescriptionRequest(services: ResearchServices): RequestHandler {
  return async ({ params, query }, response) => {
    const symbol = sanitizeResearchSymbol(params['symbol']);
    if (!symbol) throw new InvalidInputError('invalid symbol');
    // Only the exact text "true" skips the cache; "1" doesn't. A skipped lookup gives false and a
    // failed one null, and both lead to a new text.
    const cached =
      query['forceRefresh'] !== 'true' &&
      (await loadCachedCompanyDescription(symbol, services.config.descriptionTtlMs));
    if (cached) {
      response.json({ success: true, ...cached, fromCache: true });
      return;
    }
    try {
      // A parameter given twice arrives as an array, which readText turns into an empty string.
      const text = (name: string) => readText(query[name]).trim();
      const record = await generateCompanyDescription(
        services,
        symbol,
        text('companyName'),
        text('sicDescription'),
      );
      await persistCompanyDescription(record);
      response.json({ success: true, ...record, fromCache: false });
    } catch (error) {
      // The cause goes to the log only; the client gets a fixed message.
      logger.error('Failed:', errorMessage(error, 'unknown'));
      response
        .status(500)
        .json({ success: false, error: 'Failed to generate company description' });
    }
  };
}
