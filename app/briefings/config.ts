/** Read at each use. A blank variable counts as unset. */
import { resolvePromptFile } from '../ai_service';
import {
  isPositive,
  isPositiveInteger,
  readEnvNumber,
  readEnvTimeoutMs,
} from '../platform/environment';
import { resolveConfiguredDataPath } from '../python-runtime';

const DEFAULT_BRIEFING_TIMEOUT_MS = 240_000;
const DEFAULT_JOB_TTL_MS = 1_800_000;

const read = (name: string) => process.env[name]?.trim() ?? '';

/** A value that isn't a positive number leaves the timeout to the tool's own setting. */
const readBriefingTimeoutMs = (name: string) =>
  read(name) ? readEnvTimeoutMs(read(name), 0) : DEFAULT_BRIEFING_TIMEOUT_MS;

export function readResearchBriefingConfig() {
  const effort = read('AI_RESEARCH_BRIEFING_REASONING_EFFORT').toLowerCase();
  return {
    promptFile: resolvePromptFile(
      read('AI_RESEARCH_BRIEFING_PROMPT_FILE'),
      'ai_research_briefing.md',
    ),
    timeoutMs: readBriefingTimeoutMs('AI_RESEARCH_BRIEFING_TIMEOUT_MS'),
    reasoningEffort: ['medium', 'high'].includes(effort) ? effort : 'low',
    maxHistory: readEnvNumber(read('AI_RESEARCH_BRIEFING_MAX_HISTORY'), 50, isPositiveInteger),
    jobTtlMs: readEnvNumber(
      read('AI_RESEARCH_BRIEFING_JOB_TTL_MS'),
      DEFAULT_JOB_TTL_MS,
      isPositive,
    ),
  };
}

export function readDailyBriefingConfig() {
  return {
    promptFile: resolvePromptFile(read('AI_DAILY_BRIEFING_PROMPT_FILE'), 'ai_daily_briefing.md'),
    timeoutMs: readBriefingTimeoutMs('AI_DAILY_BRIEFING_TIMEOUT_MS'),
    jobTtlMs: readEnvNumber(read('DAILY_BRIEFING_JOB_TTL_MS'), DEFAULT_JOB_TTL_MS, isPositive),
  };
}

export function readMarketStoryConfig() {
  const effort = read('MARKET_STORY_REASONING_EFFORT').toLowerCase();
  return {
    timeoutMs: readEnvTimeoutMs(read('MARKET_STORY_TIMEOUT_MS'), 300_000),
    reasoningEffort: ['medium', 'high', 'xhigh', 'max'].includes(effort) ? effort : 'low',
    /** For this long a changed market snapshot starts no new run. */
    minRefreshMs: readEnvNumber(read('MARKET_STORY_MIN_REFRESH_MS'), 900_000),
    cacheFile: resolveConfiguredDataPath(
      read('MARKET_STORY_CACHE_FILE'),
      'market_story_cache.json',
    ),
  };
}
