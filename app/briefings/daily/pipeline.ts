import { readPromptTemplate, renderPrompt } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import { isSameAccount } from '../../shared/account-names';
import type { AccountName } from '../../shared/broker-records';
import {
  findPortfolio,
  type DailyBriefingContent,
  type DailyBriefingPhaseInfo,
  type DailyBriefingRecord,
} from '../../shared/daily-briefings';
import { extractLikelyJsonObject } from '../../shared/json';
import { readOverviewSettings, writeOverview } from '../../symbol-analysis';
import { readDailyBriefingConfig } from '../config';
import { LANGUAGE_NAMES } from '../../shared/languages';
import type { BriefingRequest, BriefingServices, PhaseListener } from '../types';
import {
  buildDailyBriefingId,
  loadCachedDailyBriefing,
  loadLatestDailyBriefingForDate,
  persistDailyBriefing,
} from './cache';

const logger = createLogger('DailyBriefing');

const FALLBACK_PROMPT = `Write a short daily market briefing in plain language for a non-professional investor. Research the latest US market news yourself by web search, and take portfolio facts only from the context JSON. Write in {{OUTPUT_LANGUAGE}}.
Answer with one JSON object and nothing else: {"mood": {"tone": "up|down|mixed|quiet", "headline": "", "summary": ""}, "news": [{"headline": "", "tickers": [], "whyItMatters": ""}], "portfolio": {"narrative": ""}, "watchToday": [{"time": "", "label": ""}], "biggerPicture": "", "followUps": [""]}

Context JSON:
{{CONTEXT_JSON}}`;

export interface DailyBriefingRequest extends BriefingRequest {
  /** The active account; empty while unknown. */
  account: Partial<AccountName>;
}

/** Runs the agent and stores the brief under `phaseInfo`, even if the run ends in a later phase. */
export async function runDailyBriefingPipeline(
  { aiIntegrationService, now }: BriefingServices,
  { context, language, provider, account }: DailyBriefingRequest,
  phaseInfo: DailyBriefingPhaseInfo,
  onPhase: PhaseListener,
): Promise<DailyBriefingRecord> {
  const { promptFile, timeoutMs } = readDailyBriefingConfig();
  const { tradingDate, phase, easternTime } = phaseInfo;
  const generatedAt = new Date(now()).toISOString();
  const previous = loadLatestDailyBriefingForDate(tradingDate, language);
  const promptContext = {
    generatedAt,
    tradingDate,
    phase,
    phaseGeneratedAt: { easternTime, utc: generatedAt },
    previousBrief: previous && {
      phase: previous.phase,
      generatedAt: previous.generatedAt,
      briefing: { ...previous.briefing, portfolio: findPortfolio(previous, account) },
    },
    ...context,
  };

  onPhase('preparing_prompt', { provider });
  const prompt = renderPrompt(readPromptTemplate(promptFile, FALLBACK_PROMPT), [
    ['{{OUTPUT_LANGUAGE}}', LANGUAGE_NAMES[language]],
    ['{{CONTEXT_JSON}}', JSON.stringify(promptContext, null, 2)],
  ]);

  const { model } = readOverviewSettings(provider);
  onPhase('running_ai', { provider, model });
  logger.info(
    `Generating ${tradingDate}/${phase} via ${provider} (${model || 'default model'}, lang=${language}, web-search news)`,
  );
  const { text, stderrTail } = await writeOverview(aiIntegrationService, {
    capability: 'daily.briefing',
    provider,
    prompt,
    timeoutMs,
    metadata: { tradingDate, phase, language },
  });
  if (stderrTail) logger.warn(`${provider} stderr tail:`, stderrTail);

  onPhase('persisting', { provider, model });
  const briefing = parseDailyBriefingJson(text);
  const others = loadCachedDailyBriefing(phaseInfo, language)?.portfolios ?? [];
  const record: DailyBriefingRecord = {
    id: buildDailyBriefingId(phaseInfo, language),
    ...phaseInfo,
    provider,
    model,
    language,
    generatedAt,
    briefing,
    ...(account.broker && {
      portfolios: [
        { account: account as AccountName, portfolio: briefing.portfolio },
        ...others.filter((other) => !isSameAccount(other.account, account)),
      ],
    }),
  };
  persistDailyBriefing(record);
  return record;
}

/**
 * Extracts the JSON object, also from a code fence or surrounding text, and checks only that its
 * sections exist.
 */
function parseDailyBriefingJson(text: string): DailyBriefingContent {
  const json = extractLikelyJsonObject(text);
  if (!json.startsWith('{') || !json.endsWith('}')) {
    throw new Error('AI output did not contain a JSON object');
  }
  const briefing = JSON.parse(json) as Partial<DailyBriefingContent>;
  const { mood, portfolio, news, watchToday, followUps } = briefing;
  if (!mood || !portfolio || ![news, watchToday, followUps].every(Array.isArray)) {
    throw new Error('AI output JSON is missing required briefing sections');
  }
  return briefing as DailyBriefingContent;
}
