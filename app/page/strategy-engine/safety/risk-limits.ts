import { errorMessage } from '../../../shared/errors';
import { isRecord } from '../../../shared/value-readers';
import { createLogger } from '../../foundation/logger';
import { toPositive } from '../orders/position-cash';
import { subscribeStored } from '../subscribe-stored';

/** What strategies may do by themselves in a day. Null blocks them until a limit is set. */
export interface PreLiveRiskLimits {
  /** In the account's currency, above 0. */
  maxDailyLoss: number | null;
  maxTradesPerDay: number | null;
  updatedAt: string | null;
  /** `default` until the user has looked at them. */
  source: 'default' | 'user';
}

const storageKey = 'pre_live_risk_limits_v1';

const defaults: PreLiveRiskLimits = {
  maxDailyLoss: 200,
  maxTradesPerDay: 5,
  updatedAt: null,
  source: 'default',
};

/** Limits that can't be read are never taken for the defaults: somebody has chosen others. */
export function readPreLiveRiskLimits(): PreLiveRiskLimits {
  try {
    const text = localStorage.getItem(storageKey);
    if (!text) return defaults;
    const stored: unknown = JSON.parse(text);
    if (!isRecord(stored)) throw new Error('They are no record.');
    const { maxDailyLoss, maxTradesPerDay, updatedAt, source } = stored;
    const trades = toPositive(maxTradesPerDay);
    return {
      maxDailyLoss: toPositive(maxDailyLoss),
      maxTradesPerDay: trades && Math.max(1, Math.trunc(trades)),
      updatedAt: typeof updatedAt === 'string' ? updatedAt : null,
      source: source === 'default' ? 'default' : 'user',
    };
  } catch (error) {
    createLogger('PreLiveRiskLimits').error('Failed to read limits:', errorMessage(error, ''));
    return { maxDailyLoss: null, maxTradesPerDay: null, updatedAt: null, source: 'user' };
  }
}

export function subscribePreLiveRiskLimits(listener: () => void): () => void {
  return subscribeStored(storageKey, 'pre-live-risk-limits-change', listener);
}
