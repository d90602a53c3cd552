import type { AccountName } from '../../../shared/broker-records';
import type { DailyBriefingJob } from '../../../shared/daily-briefings';
import { resolveCopilotProviderPreference } from '../../foundation/agents';
import { apiHttp } from '../../foundation/api';
import type { Language } from '../../foundation/i18n';
import { sleep } from '../../foundation/sleep';

const JOBS_PATH = '/api/ai/daily-briefing/jobs';
const REQUEST_TIMEOUT_MS = 30_000;
const POLL_INTERVAL_MS = 2_500;

interface JobRequest {
  language: Language;
  context: object;
  /** The account that the context describes. */
  account: AccountName | undefined;
  /** Regenerates the brief even if the current phase of the day has one. */
  forceRefresh: boolean;
}

/**
 * Starts a job and polls it until it ends. Aborting stops only the polling, not the server's job.
 */
export async function runBriefJob(
  request: JobRequest,
  onPhase: (phase: DailyBriefingJob['phase']) => void,
  signal: AbortSignal,
): Promise<DailyBriefingJob> {
  type Reply = { job: DailyBriefingJob };
  const options = { timeoutMs: REQUEST_TIMEOUT_MS, signal };
  const provider = resolveCopilotProviderPreference();
  let { job } = await apiHttp.post<Reply>(JOBS_PATH, { ...request, provider }, options);
  while (job.status === 'queued' || job.status === 'running') {
    onPhase(job.phase);
    await sleep(POLL_INTERVAL_MS);
    signal.throwIfAborted();
    ({ job } = await apiHttp.get<Reply>(`${JOBS_PATH}/${encodeURIComponent(job.id)}`, options));
  }
  return job;
}
