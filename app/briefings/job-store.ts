/** Background jobs, in memory only. A job can't be cancelled. */
import type { BriefingJob } from '../shared/briefing-jobs';
import { errorText, explainFailure, NotFoundError } from '../shared/errors';
import type { BriefingRequest, PhaseListener } from './types';

/** Called after each change of a job, and once more with `end` when it is over. */
type JobListener = (event: 'update' | 'end') => void;

interface JobStoreOptions {
  /** A job that hasn't changed for this long is removed when the next one starts. */
  ttlMs: number;
  now: () => number;
}

export const isJobOver = ({ status }: BriefingJob<unknown>) =>
  status === 'completed' || status === 'failed';

/** `Fields` are the members that only this kind of job has. */
export function createJobStore<Result, Fields extends object>({ ttlMs, now }: JobStoreOptions) {
  type Job = BriefingJob<Result> & Fields;
  const jobs = new Map<string, Job>();
  const listeners = new WeakMap<Job, Set<JobListener>>();
  let count = 0;

  const isExpired = ({ updatedAt }: Job) => Date.parse(updatedAt) < now() - ttlMs;
  const timestamp = () => new Date(now()).toISOString();

  function notify(job: Job, event: 'update' | 'end'): void {
    for (const listener of listeners.get(job) ?? []) listener(event);
  }

  function update(job: Job, patch: Partial<BriefingJob<Result>>): void {
    Object.assign(job, patch, { updatedAt: timestamp() });
    notify(job, 'update');
  }

  async function run(job: Job, work: (onPhase: PhaseListener) => Promise<Result>): Promise<void> {
    update(job, { status: 'running', phase: 'preparing' });
    let outcome: Partial<BriefingJob<Result>>;
    try {
      const result = await work((phase, phaseDetails) => update(job, { phase, phaseDetails }));
      outcome = { status: 'completed', phase: 'done', result };
    } catch (error) {
      const { code, values } = errorText(error, '');
      outcome = { status: 'failed', phase: 'error', error: explainFailure(error), code, values };
    }
    update(job, { ...outcome, phaseDetails: null, completedAt: timestamp() });
    notify(job, 'end');
    listeners.delete(job);
  }

  return {
    /** Returns the job as queued: the work begins after the creating request has been answered. */
    start(
      fields: Fields & Pick<BriefingRequest, 'provider' | 'language'>,
      work: (onPhase: PhaseListener) => Promise<Result>,
    ): Job {
      for (const job of jobs.values()) if (isExpired(job)) jobs.delete(job.id);
      count += 1;
      const createdAt = timestamp();
      const job: Job = {
        id: `${now().toString(36)}-${count.toString(36)}`,
        status: 'queued',
        phase: 'queued',
        phaseDetails: null,
        ...fields,
        createdAt,
        updatedAt: createdAt,
        completedAt: null,
        error: null,
        result: null,
      };
      jobs.set(job.id, job);
      setImmediate(() => void run(job, work));
      return job;
    },

    /** Throws a `NotFoundError` for an unknown or expired id. */
    get(id: string): Job {
      const job = jobs.get(id);
      if (job) return job;
      throw new NotFoundError('job not found');
    },

    findUnfinished: (matches: (job: Job) => boolean) =>
      [...jobs.values()].find((job) => !isJobOver(job) && matches(job)),

    findNewest: (matches: (job: Job) => boolean) =>
      [...jobs.values()].findLast((job) => !isExpired(job) && matches(job)) ?? null,

    /** Returns the unsubscribe function. The listener must not throw. */
    subscribe(job: Job, listener: JobListener): () => void {
      const ofJob = listeners.get(job) ?? new Set();
      listeners.set(job, ofJob.add(listener));
      return () => ofJob.delete(listener);
    },
  };
}
