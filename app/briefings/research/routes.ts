import { finished } from 'node:stream';
import type { Express, Response } from 'express';
import { openEventStream } from '../../platform/event-stream';
import { createLogger } from '../../platform/logger';
import { sendFailure } from '../../platform/send-failure';
import { explainFailure, InvalidInputError, NotFoundError } from '../../shared/errors';
import type {
  ResearchBriefingHistoryReply,
  ResearchBriefingJob,
  ResearchBriefingRecord,
} from '../../shared/research-briefings';
import { readRecord } from '../../shared/value-readers';
import { getCustomTextLimit, readContext, readCustomText } from '../../symbol-analysis';
import { readResearchBriefingConfig } from '../config';
import { createJobStore, isJobOver } from '../job-store';
import { readLanguage, readProvider } from '../request-fields';
import { sanitizeResearchSymbol } from '../research-cache';
import type { BriefingServices } from '../types';
import { isSafeBriefingId, listResearchBriefings, loadResearchBriefingById } from './history';
import { runResearchBriefingPipeline, type ResearchBriefingRequest } from './pipeline';

const PATH = '/api/ai/research-briefing';
const HEARTBEAT_MS = 15_000;

const logger = createLogger('AIResearch');

export function registerResearchBriefingRoutes(
  application: Express,
  services: BriefingServices,
): void {
  const jobs = createJobStore<
    ResearchBriefingRecord,
    Pick<ResearchBriefingJob, 'symbol' | 'customText'>
  >({ ttlMs: readResearchBriefingConfig().jobTtlMs, now: services.now });

  application.post(PATH, async function handleAiResearchBriefingRequest({ body }, reply) {
    const request = readRequest(body);
    try {
      reply.json({ success: true, ...(await runResearchBriefingPipeline(services, request)) });
    } catch (failure) {
      const details = explainFailure(failure);
      reportFailure(reply, failure, { error: 'Failed to generate AI research briefing', details });
    }
  });

  application.post(`${PATH}/jobs`, function handleAiResearchBriefingJobsCreate({ body }, reply) {
    const request = readRequest(body);
    const { symbol, provider, language, customText } = request;
    const job = jobs.start({ symbol, provider, language, customText }, (onPhase) =>
      runResearchBriefingPipeline(services, request, onPhase),
    );
    reply.json({ success: true, job });
  });

  application.get(
    `${PATH}/jobs/:jobId`,
    function handleAiResearchBriefingJobsGet({ params }, reply) {
      reply.json({ success: true, job: jobs.get(params.jobId) });
    },
  );

  application.get(
    `${PATH}/stream/:jobId`,
    function handleAiResearchBriefingStream({ params }, reply) {
      const job = jobs.get(params.jobId);
      const stream = openEventStream(reply);
      const send = (event: 'update' | 'end'): void => {
        stream.send({ job }, event);
        if (event === 'end') stream.end();
      };
      send('update');
      if (isJobOver(job)) return send('end');
      const unsubscribe = jobs.subscribe(job, send);
      const heartbeat = setInterval(() => stream.sendHeartbeat(), HEARTBEAT_MS);
      // Also calls back for a client that left while its token was being checked.
      finished(reply, () => {
        clearInterval(heartbeat);
        unsubscribe();
      });
    },
  );

  application.get(
    `${PATH}/history/:symbol`,
    async function handleResearchHistoryRequest({ params }, reply) {
      const symbol = readSymbol(params.symbol);
      try {
        const items = await listResearchBriefings(symbol);
        reply.json({ success: true, symbol, items } satisfies ResearchBriefingHistoryReply);
      } catch (failure) {
        reportFailure(reply, failure, { error: 'Failed to list research briefings' });
      }
    },
  );

  // Last: it would also match the three paths above.
  application.get(
    `${PATH}/:symbol/:id`,
    async function handleResearchBriefingFetchRequest({ params }, reply) {
      const symbol = readSymbol(params.symbol);
      if (!isSafeBriefingId(params.id)) throw new InvalidInputError('briefing id is invalid');
      let record: Awaited<ReturnType<typeof loadResearchBriefingById>>;
      try {
        record = await loadResearchBriefingById(symbol, params.id);
      } catch (failure) {
        return reportFailure(reply, failure, { error: 'Failed to load research briefing' });
      }
      if (!record) throw new NotFoundError('briefing not found');
      reply.json({ success: true, ...record });
    },
  );
}

function reportFailure(
  reply: Response,
  failure: unknown,
  body: { error: string; details?: string },
) {
  sendFailure(reply, failure, { logger, title: body.error, status: 500, body });
}

function readSymbol(value: unknown): string {
  const symbol = sanitizeResearchSymbol(value);
  if (symbol) return symbol;
  throw new InvalidInputError('symbol must be a valid ticker-like string');
}

function readRequest(body: unknown): ResearchBriefingRequest {
  const fields = readRecord(body);
  return {
    symbol: readSymbol(fields['symbol']),
    context: readContext(fields),
    language: readLanguage(fields['language']),
    provider: readProvider(fields['provider']),
    customText: readCustomText(fields, getCustomTextLimit()),
  };
}
