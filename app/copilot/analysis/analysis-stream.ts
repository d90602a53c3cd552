/** Stock analysis: one agent turn that streams a headline and returns a structured analysis. */
import type { Response } from 'express';
import { readRequestedSelection, type AiProviderCatalog } from '../../ai-provider-config';
import { createLogger } from '../../platform/logger';
import { codedText } from '../../shared/coded-texts';
import { errorText, InvalidInputError } from '../../shared/errors';
import type { StockAnalysisStreamEvent } from '../../shared/stock-analysis';
import { readRecord, readText } from '../../shared/value-readers';
import { streamAnswer, type AnswerStream } from '../answer-stream';
import { readCopilotConfig } from '../config';
import {
  readContext,
  readLanguage,
  resolveAgent,
  withGeneratedAt,
  type RequestBody,
} from '../request';
import {
  CopilotError,
  isWatchlistCopilotMissingCliError,
  runWatchlistCopilotModel,
} from '../turns';
import type { Agent } from '../types';
import { buildStockAnalyzePrompt } from './analysis-prompt';
import { fetchStockAnalyzeMarketAnchors } from './anchors';
import { normalizeStockAnalysisResponse } from './normalize';
import { STOCK_ANALYSIS_RESPONSE_SCHEMA } from './schema';

const logger = createLogger('StockAnalyze');

/** Uses a low reasoning effort for speed, unless the request specifies one. */
function resolveAnalysisAgent(body: RequestBody, aiProviders: AiProviderCatalog): Agent {
  const agent = resolveAgent(body, aiProviders);
  // An effort in the request wins over the configured one. Gemini agents are also returned as they
  // were resolved.
  const requestedEffort = readRequestedSelection(body['providerConfig'])?.reasoningEffort;
  if (requestedEffort || agent.provider === 'gemini') return agent;
  return { ...agent, reasoningEffort: readCopilotConfig().analysisReasoningEffort };
}

/** Throws an `InvalidInputError` for an invalid request. Later errors are sent as stream events. */
export function streamStockAnalysis(
  body: RequestBody,
  reply: Response,
  aiProviders: AiProviderCatalog,
): Promise<void> {
  // Everything up to the `streamAnswer` call runs before the event stream opens. The function
  // isn't `async`, so an error here is thrown directly to the caller and doesn't become a rejected
  // promise.
  const context = readContext(body);
  // `||` also skips an empty `selectedSymbol`, so the symbol in the body is used then. For
  // example, ' btc-usd ' becomes 'BTC-USD'.
  const symbol = readText(context['selectedSymbol'] || body['symbol'])
    .trim()
    .toUpperCase();
  if (!symbol) throw new InvalidInputError('selectedSymbol is required in the context.');
  const agent = resolveAnalysisAgent(body, aiProviders);
  const { provider, providerLabel, model, reasoningEffort } = agent;
  // One timestamp for the anchors, the prompt and the `done` event, so that all three agree on the
  // current day.
  const generatedAt = new Date().toISOString();

  async function answer({ send, signal }: AnswerStream): Promise<StockAnalysisStreamEvent> {
    send({ type: 'status', content: `Pulling prior-session and daily anchors for ${symbol}...` });
    const anchors = await fetchStockAnalyzeMarketAnchors({ symbol, generatedAt, signal });
    // The anchor fetch turns an abort into a warning and still resolves. Without this check, the
    // model would run for a client that has already left.
    signal.throwIfAborted();
    // Missing anchors don't stop the analysis: the prompt is then built without that section.
    if (!anchors) logger.warn('Anchor pre-fetch failed:', `no bars for ${symbol}`);
    const prompt = buildStockAnalyzePrompt({
      // The prompt takes the symbol from the context.
      context: withGeneratedAt({ ...context, selectedSymbol: symbol }, generatedAt),
      language: readLanguage(body),
      generatedAt,
      anchors,
    });
    // Logs the size of the prompt, not its text. `anchorFetchMs` counts from `generatedAt`, so it
    // also includes opening the stream and building the prompt.
    const facts = {
      provider,
      model,
      symbol,
      promptChars: prompt.length,
      dailyBars: anchors?.dailyBars.length ?? 0,
      intradayBars: anchors?.intradayBars.length ?? 0,
      previousClose: anchors?.previousClose ?? null,
      anchorFetchMs: Date.now() - Date.parse(generatedAt),
    };
    logger.info('Processing analyze-stock request', JSON.stringify(facts));

    const content = `${providerLabel} is reading ${symbol} chart, levels, and account context.`;
    send({ type: 'status', content });
    // Progress events go straight to the client through `send`. This is also how `streamAnswer`
    // learns of visible text, which ends its heartbeats.
    const run = await runWatchlistCopilotModel(provider, {
      prompt,
      selection: { model, reasoningEffort },
      responseSchema: STOCK_ANALYSIS_RESPONSE_SCHEMA,
      signal,
      onProgress: send,
    });
    // Passes the requested symbol, which replaces whatever symbol the agent returned.
    const analysis = normalizeStockAnalysisResponse(run.parsedResponse, symbol);
    // Covers both an answer that isn't an object, which gives null, and one with neither a
    // headline nor an assistant message. The error reaches the client through `toErrorEvent`.
    if (!analysis?.headline) {
      throw new CopilotError('Analysis finished but the structured payload was empty.');
    }
    // Names the model that the run reports, or the selected one if it reports none.
    return {
      type: 'done',
      success: true,
      analysis,
      generatedAt,
      model: run.model || model,
      provider,
    };
  }

  // Without the pause, heartbeats continue between progress events until the first visible text.
  return streamAnswer<StockAnalysisStreamEvent>(reply, {
    agent,
    logger,
    pausesForProgress: false,
    answer,
    // `streamAnswer` calls this only if the client is still connected. The remaining fields of the
    // coded text are spread into the event beside the message.
    toErrorEvent(error) {
      const { text: message, ...translation } = isWatchlistCopilotMissingCliError(error)
        ? codedText('AGENT_NOT_INSTALLED', { agent: providerLabel })
        : errorText(error, 'Stock analyze failed.');
      // A thrown value can be anything, so it is read as a record, and `retryAt` is sent only if
      // it is a string.
      const { retryAt } = readRecord(error);
      return {
        type: 'error',
        message,
        ...translation,
        ...(typeof retryAt === 'string' && { retryAt }),
        provider,
      };
    },
  });
}
