/*
 * Has a Python script run Codex or Claude Code to find news about a symbol, and returns the
 * script's answer. The question travels as arguments, while the path of the tool, the model and
 * the effort travel as environment variables. If the script reports a failure along with the
 * output of the tool, the reason found there replaces the general message. Nothing is cached here;
 * the caller does that.
 */
import path from 'node:path';
import type { AiProviderCatalog } from '../../ai-provider-config';
import { readToolFailure, resolveCliCommand, type ToolOutput } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import {
  APP_FILES_ROOT,
  ReportedFailure,
  resolveRuntimeDataPath,
  runPythonScript,
  type ScriptFailureTexts,
} from '../../python-runtime';
import { agentDisplayNames } from '../../shared/ai-providers';
import { AppError } from '../../shared/errors';
import { readNewsModel } from '../config';
import { chooseModel } from '../direction/choose-model';
import type { NewsBundle } from './news-cache';
import type { NewsRequest } from './request';

const SCRIPT = path.join(APP_FILES_ROOT, 'codex_news_catalyst_fetcher.py');
/** Enough for a model to read a dozen pages. */
const TIMEOUT_MS = 300_000;

const logger = createLogger('AINews');

/**
 * `runPythonScript` gets these texts so that its errors speak of the news fetcher.
 */
const failureTexts: ScriptFailureTexts = {
  missing: 'AI news catalyst fetcher script not found.',
  notRun: 'Failed to invoke AI news fetcher.',
  noAnswer: 'AI news fetcher returned invalid JSON',
  invalidAnswer: 'AI news fetcher returned invalid JSON',
  exited: (exitCode) => `AI news fetcher exited with code ${exitCode}`,
  unsuccessful: 'AI news fetcher returned an unsuccessful response',
};

export interface NewsResearchOptions {
  aiProviders: Pick<AiProviderCatalog, 'resolveProviderRuntimeConfig'>;
  /**
   * Five minutes if omitted.
   */
  timeoutMs?: number;
}

/** Lets an agent tool search the web, which takes minutes. Rejects with the tool's own message. */
export async function researchNews(
  { symbol, provider, companyName, maxItems }: NewsRequest,
  { aiProviders, timeoutMs = TIMEOUT_MS }: NewsResearchOptions,
): Promise<NewsBundle> {
  logger.info(`Running ${provider} fetcher for ${symbol}`);
  const directionModel = chooseModel(provider, aiProviders);
  const newsModel = readNewsModel(provider);
  // `||` also skips an empty setting. Model and effort fall back separately, so one can come from
  // the news settings and the other from the direction settings.
  const model = newsModel.model || directionModel.model;
  const effort = newsModel.reasoningEffort || directionModel.reasoningEffort;
  // The company name is left out when empty, so the script never receives the option with a blank
  // value.
  const args = [
    '--symbol',
    symbol,
    '--provider',
    provider,
    '--max-items',
    String(maxItems),
    ...(companyName ? ['--company-name', companyName] : []),
  ];
  // Sets only the variables of the chosen provider. The folder for artifacts is the one whose
  // cleanup the tests check.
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
  try {
    const answer = await runPythonScript(SCRIPT, args, { logger, env, timeoutMs, failureTexts });
    return answer as unknown as NewsBundle;
  } catch (error) {
    // False for any other kind of error, and undefined when the script reported no tool output. In
    // both cases the original error is passed on.
    const output = error instanceof ReportedFailure && error.answer['toolOutput'];
    if (!output) throw error;
    const { code, reason } = readToolFailure(provider, output as ToolOutput);
    // Without a reason from the tool, the script's own error says more than an empty message.
    if (!reason) throw error;
    // A reason without a code gets the name of the tool, as in 'Codex: The model is overloaded.'
    // The original error is kept as `cause`.
    throw new AppError(code ? reason : `${agentDisplayNames[provider]}: ${reason}`, {
      cause: error,
    });
  }
}
