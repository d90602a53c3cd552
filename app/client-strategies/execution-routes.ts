import type { Express } from 'express';
import { InvalidInputError } from '../shared/errors';
import type {
  StrategyExecutionListReply,
  StrategyExecutionLogEntry,
  StrategyExecutionPerformanceReply,
} from '../shared/strategy-executions';
import {
  isRecord,
  readDateText,
  readRecord,
  readText,
  safeIsoDate,
  toFiniteNumberOrNull,
  toMilliseconds,
} from '../shared/value-readers';
import { answerWith } from './answer';
import type { ExecutionLog, TradeOutcome } from './execution-log';
import { aggregatePerformance, isSignal } from './performance';
import type { StrategyStore } from './strategy-store';

const DEFAULT_LIMIT = 200;
const HIGHEST_LIMIT = 2000;
/** Strategies wait for the list, and years of lines would take seconds. */
const MAX_COUNTED = 10_000;

function readLimit(value: unknown): number {
  const limit = Math.trunc(toFiniteNumberOrNull(value) ?? 0);
  return limit > 0 ? Math.min(limit, HIGHEST_LIMIT) : DEFAULT_LIMIT;
}

function timeOf({ createdAt, serverReceivedAt }: StrategyExecutionLogEntry): number {
  return toMilliseconds(createdAt) ?? toMilliseconds(serverReceivedAt) ?? 0;
}

/** Rejects values that aren't numbers: they would be missing from the daily loss. */
function readAmount(body: Record<string, unknown>, name: string): number | null {
  const value = body[name] ?? null;
  const amount = typeof value === 'boolean' ? null : toFiniteNumberOrNull(value);
  if (value !== null && amount === null) throw new InvalidInputError(`${name} must be a number.`);
  return amount;
}

/**
 * Returns null for an absent or empty field. Rejects invalid times, since such a record would be
 * missing from its day.
 */
function readTime(body: Record<string, unknown>, name: string): string | null {
  const value = body[name] ?? '';
  const time = typeof value === 'number' ? safeIsoDate(value) : readDateText(value);
  if (value !== '' && time === null) throw new InvalidInputError(`${name} must be a time.`);
  return time;
}

function readOutcome(value: unknown): TradeOutcome {
  const body = readRecord(value);
  return {
    exitPrice: readAmount(body, 'exitPrice'),
    pnl: readAmount(body, 'pnl'),
    closedAt: readTime(body, 'closedAt'),
  };
}

/**
 * The page builds keys and cards from these fields, and an object would make it crash at every
 * load.
 */
const SCALAR_FIELDS = ['id', 'strategyId', 'strategyName', 'evaluationKey', 'summary', 'error'];

/** Validates everything that later reads compute with, since a record stays in the log for good. */
function readLogEntry(body: unknown): StrategyExecutionLogEntry {
  if (!isRecord(body) || !body['strategyId']) {
    throw new InvalidInputError('strategyId is required.');
  }
  if (typeof (body['symbol'] ?? '') !== 'string') {
    throw new InvalidInputError('symbol must be a text.');
  }
  const wrong = SCALAR_FIELDS.find((name) => typeof (body[name] ?? '') === 'object');
  if (wrong) throw new InvalidInputError(`${wrong} must be a text.`);
  const record = { ...body };
  for (const name of ['createdAt', 'closedAt']) record[name] = readTime(body, name) ?? undefined;
  for (const name of ['exitPrice', 'pnl']) record[name] = readAmount(body, name) ?? undefined;
  return record as unknown as StrategyExecutionLogEntry;
}

/**
 * Appends a status change to the log. An order is sent only after its `submitting` line is written,
 * which the log refuses for a second order, and this function for a strategy that has changed.
 */
export async function recordExecution(
  record: unknown,
  log: ExecutionLog,
  store: StrategyStore,
): Promise<void> {
  const entry = readLogEntry(record);
  if (entry.status === 'submitting') await store.assertMaySend(entry);
  await log.append(entry);
}

/** These routes require a signed-in user. */
export function registerExecutionRoutes(
  application: Express,
  log: ExecutionLog,
  store: StrategyStore,
): void {
  application.post(
    '/api/client-strategy-executions',
    answerWith(async ({ body }) => {
      await recordExecution(body, log, store);
      return { success: true };
    }),
  );

  application.get(
    '/api/client-strategy-executions',
    answerWith(async ({ query }): Promise<StrategyExecutionListReply> => {
      const strategyId = readText(query['strategyId']);
      const executions: StrategyExecutionLogEntry[] = [];
      for await (const entry of log.readNewestFirst()) {
        if (strategyId && entry.strategyId !== strategyId) continue;
        if (executions.push(entry) === MAX_COUNTED) break;
      }
      executions.reverse().sort((first, second) => timeOf(second) - timeOf(first));
      return {
        success: true,
        executions: executions.slice(0, readLimit(query['limit'])),
        total: executions.length,
      };
    }),
  );

  application.put(
    '/api/client-strategy-executions/:id/close',
    answerWith(async ({ params, body }) => {
      await log.close(readText(params['id']), readOutcome(body));
      return { success: true };
    }),
  );

  application.get(
    '/api/client-strategy-performance',
    answerWith(async ({ query }): Promise<StrategyExecutionPerformanceReply> => {
      const entries = await log.readAll();
      return {
        success: true,
        performance: aggregatePerformance(entries, readText(query['strategyId'])),
        totalExecutions: entries.filter(isSignal).length,
      };
    }),
  );
}
