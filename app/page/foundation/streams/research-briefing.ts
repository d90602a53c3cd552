import type { ResearchBriefingJob } from '../../../shared/research-briefings';
import { authenticatedFetch } from '../api/api-http';
import { buildResponseError } from '../api/error-texts';
import { createLogger } from '../logger';
import { readPieces } from './read-stream';

export interface ResearchBriefingHandlers {
  onUpdate?: (job: ResearchBriefingJob) => void;
  /** The job is over; whether it succeeded is in its status. */
  onEnd?: (job: ResearchBriefingJob) => void;
  /** The connection was refused or lost. The job itself continues. */
  onError?: (error: Error) => void;
}

/** Parses a block of `event:` and `data:` lines. Lines that begin with a colon are keep-alives. */
function parseBlock(block: string): { name: string; data: string } {
  let name = 'message';
  const data: string[] = [];
  for (const line of block.split(/\r?\n/)) {
    const [, field, value = ''] = /^([^:]+)(?:: ?(.*))?$/.exec(line) ?? [];
    if (field === 'event') name = value || 'message';
    if (field === 'data') data.push(value);
  }
  return { name, data: data.join('\n') };
}

/** Subscribes to a briefing that the server is writing. Returns the unsubscribe function. */
export function subscribeResearchBriefingStream(
  jobId: string,
  { onUpdate, onEnd, onError }: ResearchBriefingHandlers,
): () => void {
  const connection = new AbortController();
  const { signal } = connection;

  /** Returns whether the job is over. */
  function handle(block: string): boolean {
    const { name, data } = parseBlock(block);
    if (!data) return false;
    const { job } = JSON.parse(data) as { job?: ResearchBriefingJob };
    if (job && name === 'update') onUpdate?.(job);
    if (job && name === 'end') onEnd?.(job);
    return Boolean(job) && name === 'end';
  }

  async function follow(): Promise<void> {
    const response = await authenticatedFetch(
      `/api/ai/research-briefing/stream/${encodeURIComponent(jobId)}`,
      { headers: { Accept: 'text/event-stream' }, signal },
    );
    if (!response.ok) throw await buildResponseError(response, 'Research briefing stream failed');
    for await (const block of readPieces(response, /\r\n\r\n|\n\n/)) {
      if (signal.aborted) return;
      try {
        if (handle(block)) return;
      } catch (error) {
        // The next update holds the whole job again.
        createLogger('ResearchBriefing').warn('An update was skipped:', error);
      }
    }
    throw new Error('Research briefing stream ended before the job did');
  }

  follow().catch((error: unknown) => {
    if (!signal.aborted) onError?.(error instanceof Error ? error : new Error('Stream failed'));
  });
  return () => connection.abort();
}
