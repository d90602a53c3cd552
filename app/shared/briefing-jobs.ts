import type { AiProviderId } from './ai-providers';
import type { CodedText } from './coded-texts';
import type { Language } from './languages';

/** A background job: a briefing takes minutes, so the page follows its progress. */
export interface BriefingJob<Result> {
  id: string;
  status: 'queued' | 'running' | 'completed' | 'failed';
  phase:
    'queued' | 'preparing' | 'preparing_prompt' | 'running_ai' | 'persisting' | 'done' | 'error';
  phaseDetails: { provider?: AiProviderId; model?: string } | null;
  provider: AiProviderId;
  language: Language;
  createdAt: string;
  updatedAt: string;
  completedAt: string | null;
  error: string | null;
  /** With these, the page writes the error in the user's language. */
  code?: CodedText['code'];
  values?: CodedText['values'];
  result: Result | null;
}
