/** Describes a strategy's decision for the activity log. */
import { readRecord } from '../../shared/value-readers';
import { round } from '../numbers';
import type { StrategyDecision } from './types';

const ACTIVITY_DECISION_DETAIL_MAX = 360;
const MAX_DEBUG_ENTRIES = 14;

function activityValue(value: unknown): string {
  if (typeof value === 'string') return value.trim().replace(/\s+/g, ' ');
  return JSON.stringify(typeof value === 'number' ? round(value, 4) : value);
}

/** The reason and debug values, to append to a log line. Empty without any. */
export function decisionActivityDetail({ reason, debug }: StrategyDecision): string {
  const values = Object.entries(readRecord(debug))
    .slice(0, MAX_DEBUG_ENTRIES)
    .map(([key, value]) => `${key}=${activityValue(value)}`);
  const detail = [activityValue(reason), values.join(' ')].filter(Boolean).join(' · ');
  return detail && ` · ${detail.slice(0, ACTIVITY_DECISION_DETAIL_MAX)}`;
}
