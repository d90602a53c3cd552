import { readPromptTemplate, renderPrompt } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { readTextList } from '../../shared/agent-texts';
import type { ResearchBriefingRecord } from '../../shared/research-briefings';
import { readOverviewSettings, writeOverview } from '../../symbol-analysis';
import { readResearchBriefingConfig } from '../config';
import { LANGUAGE_NAMES } from '../../shared/languages';
import type { BriefingRequest, BriefingServices, PhaseListener } from '../types';
import { extractBriefingCitations } from './citations';
import { buildResearchBriefingId, persistResearchBriefing } from './history';

const logger = createLogger('AIResearch');

const MAX_MISSING_DATA = 5;

const FALLBACK_PROMPT =
  'You are an institutional-grade equity research assistant. Write a deep, sourced research briefing in Markdown for the symbol, from the structured context and a search of the recent web. Write in {{OUTPUT_LANGUAGE}}. Context JSON: {{CONTEXT_JSON}} Focus of the user: {{CUSTOM_TEXT}}';

export interface ResearchBriefingRequest extends BriefingRequest {
  symbol: string;
  customText: string;
}

/**
 * Runs the agent and stores the briefing. Rejects if the run fails; a failed write is only logged.
 */
export async function runResearchBriefingPipeline(
  { aiIntegrationService, now }: BriefingServices,
  { symbol, context, language, provider, customText }: ResearchBriefingRequest,
  onPhase?: PhaseListener,
): Promise<ResearchBriefingRecord> {
  const { promptFile, reasoningEffort, timeoutMs } = readResearchBriefingConfig();
  const generatedAt = new Date(now()).toISOString();

  onPhase?.('preparing_prompt', { provider });
  const prompt = renderPrompt(readPromptTemplate(promptFile, FALLBACK_PROMPT), [
    ['{{OUTPUT_LANGUAGE}}', LANGUAGE_NAMES[language]],
    ['{{CUSTOM_TEXT}}', customText || 'No custom user focus text provided.'],
    ['{{CONTEXT_JSON}}', JSON.stringify({ symbol, generatedAt, ...context }, null, 2)],
  ]);

  const { model } = readOverviewSettings(provider);
  onPhase?.('running_ai', { provider, model });
  logger.info(
    `Generating briefing for ${symbol} via ${provider} (${model || 'default model'}, lang=${language}, reasoning=${reasoningEffort})`,
  );
  const { text, stderrTail } = await writeOverview(aiIntegrationService, {
    capability: 'research.briefing',
    provider,
    prompt,
    reasoningEffort,
    timeoutMs,
    metadata: { symbol, language },
  });
  if (stderrTail) logger.warn(`${provider} stderr tail for ${symbol}:`, stderrTail);

  onPhase?.('persisting', { provider, model });
  const { symbolSnapshot = null, sessionContext = null, signalBars } = context;
  const record: ResearchBriefingRecord = {
    id: buildResearchBriefingId(symbol, generatedAt),
    symbol,
    provider,
    model,
    language,
    customText,
    generatedAt,
    wordCount: text.match(/\S+/g)?.length ?? 0,
    briefingMarkdown: text,
    citations: extractBriefingCitations(text),
    requestContextSummary: {
      snapshot: symbolSnapshot,
      sessionContext,
      recentBars: Array.isArray(signalBars) ? signalBars.length : null,
    },
    missingData: readTextList(context['missingData'], MAX_MISSING_DATA),
  };
  await persistResearchBriefing(record).catch((error: unknown) =>
    logger.warn('Failed to persist briefing:', errorMessage(error, record.id)),
  );
  return record;
}
