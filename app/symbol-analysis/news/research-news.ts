import path from 'node:path';
import type { AiProviderCatalog } from '../../ai-provider-config';
import { resolveCliCommand } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import { APP_FILES_ROOT, resolveRuntimeDataPath, runPythonScript } from '../../python-runtime';
import { readNewsModel } from '../config';
import { chooseModel } from '../direction/choose-model';
import type { NewsBundle } from './kept-news';
import type { NewsRequest } from './request';

const SCRIPT = path.join(APP_FILES_ROOT, 'codex_news_catalyst_fetcher.py');
/** A model reads a dozen pages in this time. */
const TIMEOUT_MS = 300_000;

const logger = createLogger('AINews');

export interface NewsResearchOptions {
  aiProviders: Pick<AiProviderCatalog, 'resolveProviderRuntimeConfig'>;
  timeoutMs?: number;
}

/** Has an agent tool search the web. Takes minutes, and fails in the tool's own words. */
export async function researchNews(
  { symbol, provider, companyName, maxItems }: NewsRequest,
  { aiProviders, timeoutMs = TIMEOUT_MS }: NewsResearchOptions,
): Promise<NewsBundle> {
  logger.info(`Running ${provider} fetcher for ${symbol}`);
  const forDirections = chooseModel(provider, aiProviders);
  const forNews = readNewsModel(provider);
  const model = forNews.model || forDirections.model;
  const effort = forNews.reasoningEffort || forDirections.reasoningEffort;
  const args = [
    ...['--symbol', symbol, '--provider', provider, '--max-items', String(maxItems)],
    ...(companyName ? ['--company-name', companyName] : []),
  ];
  const env = {
    AI_NEWS_CODEX_ARTIFACTS_DIR: resolveRuntimeDataPath('tmp_ai_outputs', 'ai_news_catalyst'),
    ...(provider === 'codex'
      ? {
          QELT_CODEX_CLI: resolveCliCommand('codex', 'QELT_CODEX_CLI'),
          AI_NEWS_CODEX_MODEL: model,
          AI_NEWS_CODEX_REASONING_EFFORT: effort,
        }
      : {
          QELT_CLAUDE_CLI: resolveCliCommand('claude', 'QELT_CLAUDE_CLI'),
          AI_NEWS_CLAUDE_MODEL: model,
          AI_NEWS_CLAUDE_EFFORT: effort,
        }),
  };
  const answer = await runPythonScript(SCRIPT, args, { logger, env, timeoutMs });
  return answer as unknown as NewsBundle;
}
