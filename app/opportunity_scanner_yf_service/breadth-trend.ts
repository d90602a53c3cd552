/** The market's breadth through the day: one sample from every fresh overview. */
import { readJsonFile, writeJsonFile } from '../platform/files';
import { errorMessage } from '../shared/errors';
import type { BreadthSample, BreadthTrend } from '../shared/market-overview';
import { etDateOf } from '../shared/market-time';
import { isRecord, readText, toAmountOrNull } from '../shared/value-readers';
import { logger } from './config';
import type { ScannerChildResult } from './types';

const MAX_DAYS = 5;

type Day = [date: string, samples: BreadthSample[]];

/** Oldest first. A damaged file counts as empty, and the next sample replaces it. */
async function readDays(file: string): Promise<Day[]> {
  const content = await readJsonFile(file).catch(() => null);
  const days = isRecord(content) && isRecord(content['days']) ? content['days'] : {};
  return Object.keys(days)
    .sort()
    .map((date) => [date, Array.isArray(days[date]) ? (days[date] as BreadthSample[]) : []]);
}

export async function recordBreadthSample(
  file: string,
  { breadth, marketSession }: ScannerChildResult,
  now: number,
): Promise<void> {
  const figure = (name: string) => (isRecord(breadth) ? toAmountOrNull(breadth[name]) : null);
  const advancingPct = figure('advancingPct');
  // A closed market would only repeat the last close and flatten the chart.
  if (advancingPct === null || marketSession === 'closed') return;
  const today = etDateOf(now)!;
  const days = Object.fromEntries(await readDays(file));
  (days[today] ??= []).push({
    t: new Date(now).toISOString(),
    advancingPct: Math.round(advancingPct),
    advancing: figure('advancing') ?? 0,
    declining: figure('declining') ?? 0,
    session: readText(marketSession) || null,
  });
  const kept = Object.keys(days).sort().slice(-MAX_DAYS);
  try {
    await writeJsonFile(file, { days: Object.fromEntries(kept.map((date) => [date, days[date]])) });
  } catch (error) {
    logger.warn('Failed to record breadth sample:', errorMessage(error, 'unknown'));
  }
}

export async function readBreadthTrend(file: string, now: number): Promise<BreadthTrend> {
  const today = etDateOf(now)!;
  const days = await readDays(file);
  const earlier = days.findLast(([date]) => date < today);
  const last = earlier?.[1].at(-1);
  return {
    date: today,
    samples: days.find(([date]) => date === today)?.[1] ?? [],
    previous: earlier && last ? { date: earlier[0], advancingPct: last.advancingPct } : null,
  };
}
