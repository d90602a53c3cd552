/*
 * Answers a direction request by asking an AI model which target price is touched first. The
 * request becomes a question with fixed target prices, and the market data are checked before
 * anything is sent. Insufficient data end the call early with a ready-made prediction; otherwise a
 * prompt is built, saved, run with the chosen provider and its answer read. Both ways out return
 * the same common fields, so callers can treat the replies alike.
 */
import type { AiProviderCatalog } from '../../ai-provider-config';
import type { PromptRunner } from '../../ai_service';
import { readPromptTemplate, renderPrompt, resolvePromptFile } from '../../ai_service';
import { replaceFile } from '../../platform/files';
import { createLogger } from '../../platform/logger';
import type { DirectionPredictionReply } from '../../shared/direction-predictions';
import { LANGUAGE_NAMES } from '../../shared/languages';
import { readDirectionSettings, type DirectionSettings } from '../config';
import { parseAnswer, predictionSchema, readPrediction } from './answer';
import { chooseModel } from './choose-model';
import { readClaudeFailureStatus, openClaudeEnvelope } from './claude-answer';
import { checkMarketData } from './insufficient-data';
import { buildBarsOnlyContext, buildEdgeSignalContext } from './model-context';
import { barsOnlyPrompt, edgeSignalPrompt } from './prompts';
import { parseRecentBars, type RecentBar } from './recent-bars';
import type { DirectionRequest } from './request';
import type { DirectionQuestion } from './types';

const logger = createLogger('AIDirectionPredictor');

/**
 * What the prediction needs from outside. The catalog is narrowed to the one method used, so a
 * caller can pass a small substitute.
 */
export interface DirectionServices {
  aiIntegrationService: PromptRunner;
  aiProviders: Pick<AiProviderCatalog, 'resolveProviderRuntimeConfig'>;
}

export async function predictDirection(
  request: DirectionRequest,
  { aiIntegrationService, aiProviders }: DirectionServices,
): Promise<DirectionPredictionReply> {
  // Read once, so that the question's time and the check for stale data refer to the same moment.
  const now = Date.now();
  const settings = readDirectionSettings();
  const { context, language, provider, contextMode } = request;
  const { model, reasoningEffort } = chooseModel(provider, aiProviders);
  const question = buildQuestion(request, new Date(now).toISOString());
  const common = { success: true, ...question, provider, model, language, contextMode } as const;

  const bars = parseRecentBars(context['recentBarsCsv']);
  const market = { context, bars, now, staleAfterMs: settings.staleAfterMs };
  const insufficient = checkMarketData(language, market);
  // Has to come before the prompt is built: this way out neither runs a model nor replaces the
  // saved prompt.
  if (insufficient) return { ...common, ...insufficient };

  const prompt = buildPrompt(request, question, bars, settings);
  // Saved before the run, so the prompt can be inspected even if the model fails or times out. As
  // the write is awaited, an error in it also ends the prediction.
  await replaceFile(settings.lastPromptFile, prompt);
  logger.info(`Saved last prompt to ${settings.lastPromptFile}`);
  // The schema goes to either provider, but the other options differ. Codex may still deliver
  // usable output after a timeout; the other branch passes an empty tool list and reads failures
  // from the process error.
  const { text, stderrTail } = await aiIntegrationService.runPrompt({
    capability: 'direction.first_touch',
    provider,
    prompt,
    model,
    reasoningEffort,
    timeoutMs: settings.timeoutMs,
    outputSchema: predictionSchema,
    ...(provider === 'codex'
      ? { allowTimedOutOutput: true }
      : { tools: '', parseProcessError: readClaudeFailureStatus }),
  });
  if (stderrTail) logger.warn(`${provider} stderr tail for ${question.symbol}:`, stderrTail);
  // Codex returns the answer as plain text, while the other output has an envelope around it that
  // must be opened first. From here on, both are read the same way.
  const answer = provider === 'codex' ? parseAnswer(text) : openClaudeEnvelope(text);
  return { ...common, ...readPrediction(answer) };
}

function buildQuestion(request: DirectionRequest, generatedAt: string): DirectionQuestion {
  const { symbol, horizonMinutes, targetPercent, referencePrice } = request;
  // Rounds to four decimals, and Number drops trailing zeros. A reference price of 12.345 with
  // 0.5% gives 12.4067 up and 12.2833 down.
  const priceAt = (percent: number) => Number((referencePrice * (1 + percent / 100)).toFixed(4));
  return {
    symbol,
    generatedAt,
    horizonMinutes,
    targetPercent,
    referencePrice,
    upTargetPrice: priceAt(targetPercent),
    downTargetPrice: priceAt(-targetPercent),
  };
}

function buildPrompt(
  { context, language, contextMode }: DirectionRequest,
  question: DirectionQuestion,
  bars: readonly RecentBar[],
  settings: DirectionSettings,
): string {
  const file = resolvePromptFile(settings.promptFile, 'ai_direction_prediction.md');
  // Template and context are chosen as a pair, since each prompt describes the fields of its own
  // context. Only the edge signal prompt can come from a file. The settings are passed on as
  // options and supply the switch for the regime plan.
  const [template, modelContext] =
    contextMode === 'bars_only_ohlcv'
      ? [barsOnlyPrompt, buildBarsOnlyContext(context, question, bars)]
      : [
          readPromptTemplate(file, edgeSignalPrompt),
          buildEdgeSignalContext(context, question, settings),
        ];
  // The names must match the placeholders in both templates and in an edited prompt file. A new
  // placeholder needs an entry here too.
  return renderPrompt(template, [
    ['{{OUTPUT_LANGUAGE}}', LANGUAGE_NAMES[language]],
    ['{{SYMBOL}}', question.symbol],
    ['{{HORIZON_MINUTES}}', String(question.horizonMinutes)],
    ['{{TARGET_PERCENT}}', String(question.targetPercent)],
    ['{{REFERENCE_PRICE}}', String(question.referencePrice)],
    ['{{UP_TARGET_PRICE}}', String(question.upTargetPrice)],
    ['{{DOWN_TARGET_PRICE}}', String(question.downTargetPrice)],
    ['{{CONTEXT_JSON}}', JSON.stringify(modelContext, null, 2)],
  ]);
}
