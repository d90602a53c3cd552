import type { AiProviderId } from './ai-providers';

export type DailyBriefingPhase = 'premarket' | 'morning' | 'afternoon' | 'afterclose';

/** As the agent wrote it; only the lists and sections are sure to be there. */
export interface DailyBriefing {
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

export interface DailyBriefingRecord {
  id: string;
  /** YYYY-MM-DD in Eastern Time. */
  tradingDate: string;
  phase: DailyBriefingPhase;
  /** HH:MM. */
  easternTime: string;
  provider: AiProviderId;
  model: string;
  language: 'en' | 'he';
  generatedAt: string;
  briefing: DailyBriefing;
}

/** The reply of GET `/api/ai/daily-briefing/latest`. */
export interface DailyBriefingLatestReply {
  success: true;
  phaseInfo: { tradingDate: string; phase: DailyBriefingPhase; easternTime: string };
  /** The latest of the day when there is none for this phase. */
  briefing: DailyBriefingRecord | null;
  isCurrentPhase: boolean;
}
