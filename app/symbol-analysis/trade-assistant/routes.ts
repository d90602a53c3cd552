import type { Express, Request, Response } from 'express';
import type { PromptRunner } from '../../ai_service';
import { readPromptTemplate, renderPrompt, resolvePromptFile } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import { sendFailure } from '../../platform/send-failure';
import { explainFailure } from '../../shared/errors';
import { LANGUAGE_NAMES } from '../../shared/languages';
import type { TradeAssistantReply } from '../../shared/trade-assistant';
import { getTradeAssistantPromptSetting, readOverviewSettings } from '../config';
import { writeOverview } from '../overview';
import { followUpPrompt, initialPrompt } from './prompts';
import { readTradeQuestion, type TradeQuestion } from './request';

const logger = createLogger('AITradeAssistant');

const prompts = { initial: initialPrompt, follow_up: followUpPrompt };

function buildPrompt(question: TradeQuestion, generatedAt: string): string {
  const { symbol, context, language, mode, customText, followUpText, history } = question;
  const lastAnswer = history.findLast(({ role }) => role === 'assistant')?.messageMarkdown;
  const file = resolvePromptFile(
    getTradeAssistantPromptSetting(mode),
    `ai_trade_assistant_${mode}.md`,
  );
  return renderPrompt(readPromptTemplate(file, prompts[mode]), [
    ['{{OUTPUT_LANGUAGE}}', LANGUAGE_NAMES[language]],
    ['{{CUSTOM_TEXT}}', customText || 'No custom user focus text provided.'],
    ['{{CONTEXT_JSON}}', JSON.stringify({ symbol, generatedAt, ...context }, null, 2)],
    ['{{FOLLOW_UP_TEXT}}', followUpText || 'No follow-up question provided.'],
    ['{{HISTORY_JSON}}', JSON.stringify(history, null, 2)],
    ['{{PREVIOUS_ASSISTANT_MESSAGE}}', lastAnswer ?? 'No previous assistant response provided.'],
  ]);
}

async function answer(
  aiIntegrationService: PromptRunner,
  question: TradeQuestion,
): Promise<TradeAssistantReply> {
  const { symbol, language, provider, mode } = question;
  const generatedAt = new Date().toISOString();
  const { model, reasoningEffort } = readOverviewSettings(provider);
  logger.info(
    `Generating ${mode} response for ${symbol} using ${model || 'its default model'} via ${provider}`,
    `(reasoning=${reasoningEffort || 'default'})`,
  );
  const { text, stderrTail } = await writeOverview(aiIntegrationService, {
    provider,
    prompt: buildPrompt(question, generatedAt),
    capability: 'trade_assistant.response',
    metadata: { symbol, mode, language },
  });
  if (stderrTail) logger.warn(`${provider} stderr tail for ${symbol}:`, stderrTail);
  const common = { symbol, model, generatedAt, language, provider, mode };
  return { success: true, messageMarkdown: text, overview: text, ...common };
}

/** Both routes have the same handler. Other programs on this computer also call them. */
export function registerTradeAssistantRoutes(
  application: Express,
  aiIntegrationService: PromptRunner,
): void {
  const handle = async ({ body }: Request, reply: Response) => {
    const question = readTradeQuestion(body);
    try {
      reply.json(await answer(aiIntegrationService, question));
    } catch (failure) {
      const error = 'Failed to generate AI trade assistant response';
      sendFailure(reply, failure, {
        logger,
        title: 'Failed to generate response:',
        status: 500,
        body: { error, details: explainFailure(failure) },
      });
    }
  };
  application.post('/api/ai/trade-assistant', handle);
  application.post('/api/ai/symbol-overview', handle);
}
