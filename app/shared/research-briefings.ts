import type { AiProviderId } from './ai-providers';

export interface ResearchBriefingRecord {
  id: string;
  symbol: string;
  provider: AiProviderId;
  model: string;
  language: 'en' | 'he';
  customText: string;
  generatedAt: string;
  wordCount: number;
  briefingMarkdown: string;
  citations: { title: string; url: string; host: string }[];
  requestContextSummary: unknown;
}

/** Writing a briefing takes minutes: the server works on it while the page follows. */
export interface ResearchBriefingJob {
  id: string;
  symbol: string;
  status: 'queued' | 'running' | 'completed' | 'failed';
  phase:
    'queued' | 'preparing' | 'preparing_prompt' | 'running_ai' | 'persisting' | 'done' | 'error';
  phaseDetails: { provider?: AiProviderId; model?: string } | null;
  provider: AiProviderId;
  language: 'en' | 'he';
  customText: string;
  createdAt: string;
  updatedAt: string;
  completedAt: string | null;
  error: string | null;
  result: ResearchBriefingRecord | null;
}
