import { existsSync } from 'node:fs';
import path from 'node:path';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { formatEtTimestamp } from '../../shared/market-time';
import { readStrategyFile, strategyCodePath, writeStrategyFile } from './strategy-files';

const logger = createLogger('StrategyLab');

const ACTIVITY_MAX_LINES = 100;

export function readActivity(id: string): string {
  return readStrategyFile(id, 'activity.log') ?? '';
}

/** Adds a line stamped with ET and local time. Never throws: a tick must not fail for its log. */
export function appendActivity(id: string, message: string): void {
  // A deleted strategy, whose shares were sold only now, must not get its folder back.
  if (!message || !existsSync(path.dirname(strategyCodePath(id)))) return;
  const now = new Date();
  const line = `${formatEtTimestamp(now)} (${now.toTimeString().slice(0, 8)})  ${message}`;
  try {
    const lines = `${readActivity(id)}\n${line}`.split(/\r?\n/).filter(Boolean);
    writeStrategyFile(id, 'activity.log', `${lines.slice(-ACTIVITY_MAX_LINES).join('\n')}\n`);
  } catch (error) {
    logger.warn('Failed to write the activity log:', errorMessage(error, id));
  }
}
