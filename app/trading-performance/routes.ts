import type { Express, Request, Response } from 'express';
import { createLogger } from '../platform/logger';
import { sendLongJson, type WithLongLists } from '../platform/long-json';
import { sendFailure } from '../platform/send-failure';
import { errorMessage } from '../shared/errors';
import type {
  TradingPerformanceMonthlyReply,
  TradingPerformanceSummaryReply,
  TradingPerformanceSyncReply,
} from '../shared/trading-performance';
import { findBenchmarks } from './benchmarks';
import type { KnownTrades, TradingPerformanceContext } from './context';
import { reportDay } from './day-report';
import { reportMonth } from './month-report';

const logger = createLogger('TradingPerformance');

/** Syncs the newest trades and returns the fields that both reports share. */
async function introduce({ broker, brokerLabel, origin, bestEffortSync }: KnownTrades) {
  const sync = await bestEffortSync();
  const warnings = sync.error ? [sync.error] : [];
  return { success: true, broker, brokerLabel, ...origin, sync, warnings } as const;
}

async function summarizeDay(
  context: KnownTrades,
  { query }: Request,
): Promise<WithLongLists<TradingPerformanceSummaryReply>> {
  const introduction = await introduce(context);
  const report = await reportDay(context.loadTrades, query);
  return { ...introduction, ...report, ...(await findBenchmarks(report.date)) };
}

async function summarizeMonth(
  context: KnownTrades,
  { query }: Request,
): Promise<TradingPerformanceMonthlyReply> {
  return { ...(await introduce(context)), ...(await reportMonth(context.loadTrades, query)) };
}

async function syncTrades(context: KnownTrades): Promise<TradingPerformanceSyncReply> {
  const { broker, brokerLabel, origin } = context;
  const result = await context.sync();
  return { ...result, success: true, broker, brokerLabel, csvPath: origin.csvPath };
}

/** All of them need authentication. */
export function registerTradingPerformanceRoutes(
  application: Express,
  getContext: () => TradingPerformanceContext,
): void {
  function answerWith(
    makeReply: (context: KnownTrades, request: Request) => Promise<object>,
    failure: { subject: string; error: string },
  ) {
    return async (request: Request, reply: Response) => {
      const context = getContext();
      if (context.unsupported) {
        const { broker, brokerLabel, error } = context;
        const refusal = { success: false, error, broker, brokerLabel, source: 'unsupported' };
        reply.status(400).json(refusal);
        return;
      }
      let answer: object;
      try {
        answer = await makeReply(context, request);
      } catch (error) {
        const { source, storagePath } = context.origin;
        const details = errorMessage(error, 'Unknown error');
        sendFailure(reply, error, {
          logger,
          title: `Error ${failure.subject}:`,
          status: 500,
          body: { error: failure.error, details, storagePath, source },
        });
        return;
      }
      await sendLongJson(reply, answer);
    };
  }

  application.post(
    '/api/trading-performance/sync',
    answerWith(syncTrades, {
      subject: 'syncing trade executions',
      error: 'Failed to sync trade executions',
    }),
  );
  application.get(
    '/api/trading-performance/summary',
    answerWith(summarizeDay, {
      subject: 'loading performance summary',
      error: 'Failed to load performance summary',
    }),
  );
  application.get(
    '/api/trading-performance/monthly',
    answerWith(summarizeMonth, {
      subject: 'loading monthly performance summary',
      error: 'Failed to load monthly performance',
    }),
  );
}
