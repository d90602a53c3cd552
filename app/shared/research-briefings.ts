import type { AiProviderId } from './ai-providers';
import type { BriefingJob } from './briefing-jobs';
import type { Language } from './languages';

export interface BriefingCitation {
  title: string;
  url: string;
  /** Without a leading "www."; empty when the URL doesn't parse. */
  host: string;
}

export interface ResearchBriefingRecord {
  id: string;
  symbol: string;
  provider: AiProviderId;
  model: string;
  language: Language;
  customText: string;
  generatedAt: string;
  wordCount: number;
  briefingMarkdown: string;
  citations: BriefingCitation[];
  requestContextSummary: unknown;
  /** The data that was missing when the briefing was written. Undefined in older briefings. */
  missingData?: string[];
}

export interface ResearchBriefingJob extends BriefingJob<ResearchBriefingRecord> {
  symbol: string;
  customText: string;
}

export interface ResearchBriefingSummary {
  id: string;
  symbol: string;
  generatedAt: string | null;
  provider: AiProviderId | null;
  model: string | null;
  language: Language | null;
  customText: string;
  wordCount: number | null;
}

/** The reply of GET `/api/ai/research-briefing/history/:symbol`. */
export interface ResearchBriefingHistoryReply {
  success: true;
  symbol: string;
  /** Newest first. */
  items: ResearchBriefingSummary[];
}
