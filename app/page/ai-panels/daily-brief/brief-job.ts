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

type Reply = { job: DailyBriefingJob };

/** Starts a job on the server, or joins the one that is already writing the brief. */
export async function startBriefJob(
  request: JobRequest,
  signal: AbortSignal,
): Promise<DailyBriefingJob> {
  const body = { ...request, provider: resolveCopilotProviderPreference() };
  const options = { timeoutMs: REQUEST_TIMEOUT_MS, signal };
  return (await apiHttp.post<Reply>(JOBS_PATH, body, options)).job;
}

/** Polls a job until it ends. Aborting stops only the polling, not the server's job. */
export async function followBriefJob(
  job: DailyBriefingJob,
  onPhase: (phase: DailyBriefingJob['phase']) => void,
  signal: AbortSignal,
): Promise<DailyBriefingJob> {
  const path = `${JOBS_PATH}/${encodeURIComponent(job.id)}`;
  while (job.status === 'queued' || job.status === 'running') {
    onPhase(job.phase);
    await sleep(POLL_INTERVAL_MS);
    signal.throwIfAborted();
    ({ job } = await apiHttp.get<Reply>(path, { timeoutMs: REQUEST_TIMEOUT_MS, signal }));
  }
  return job;
}
