import { isSameAccount } from './account-names';
import type { AiProviderId } from './ai-providers';
import type { BriefingJob } from './briefing-jobs';
import type { AccountName } from './broker-records';
import type { Language } from './languages';

export type DailyBriefingPhase = 'premarket' | 'morning' | 'afternoon' | 'afterclose';

export interface DailyBriefingPhaseInfo {
  /** YYYY-MM-DD in Eastern Time. */
  tradingDate: string;
  phase: DailyBriefingPhase;
  /** HH:MM. */
  easternTime: string;
}

/** As the agent wrote it; only the lists and sections are guaranteed. */
export interface DailyBriefingContent {
  mood: { tone: string; headline: string; summary: string };
  news: { headline: string; tickers: string[]; whyItMatters: string }[];
  portfolio: {
    narrative: string;
    biggestMover?: { symbol: string; direction: string; reason: string } | null;
  };
  watchToday: { time?: string; label: string }[];
  biggerPicture?: string;
  followUps: string[];
}

export interface DailyBriefingRecord extends DailyBriefingPhaseInfo {
  id: string;
  provider: AiProviderId;
  model: string;
  language: Language;
  generatedAt: string;
  briefing: DailyBriefingContent;
  /** What this phase's briefs said about each account. Missing if the account was unknown. */
  portfolios?: { account: AccountName; portfolio: DailyBriefingContent['portfolio'] }[];
}

/** Returns what a brief says about an account; undefined if it is only about others. */
export const findPortfolio = (
  { briefing, portfolios }: DailyBriefingRecord,
  active: Parameters<typeof isSameAccount>[1],
): DailyBriefingContent['portfolio'] | undefined =>
  portfolios && active?.broker
    ? portfolios.find(({ account }) => isSameAccount(account, active))?.portfolio
    : briefing.portfolio;

export interface DailyBriefingJob extends BriefingJob<DailyBriefingRecord> {
  /** The id of the brief that it writes. */
  briefingId: string;
  tradingDate: string;
  sessionPhase: DailyBriefingPhase;
}

/** The reply of GET `/api/ai/daily-briefing/latest`. */
export interface DailyBriefingLatestReply {
  success: true;
  phaseInfo: DailyBriefingPhaseInfo;
  /** The latest brief of the day if this phase has none. */
  briefing: DailyBriefingRecord | null;
  isCurrentPhase: boolean;
  /** The attempt to write a newer one, if it is under way or has failed a short while ago. */
  job: DailyBriefingJob | null;
}
