import { errorMessage } from '../../../shared/errors';
import { isRecord } from '../../../shared/value-readers';
import { createLogger } from '../../foundation/logger';
import { createStoredValue, useStoredValue } from '../../foundation/store';
import { toPositive } from '../orders/position-cash';

/** Daily limits on automatic trading. Null blocks trading until a limit is set. */
export interface PreLiveRiskLimits {
  /** In the account's currency, above 0. */
  maxDailyLoss: number | null;
  maxTradesPerDay: number | null;
  updatedAt: string | null;
  /** `default` unless limits of the user are stored. */
  source: 'default' | 'user';
}

const defaults: PreLiveRiskLimits = {
  maxDailyLoss: 200,
  maxTradesPerDay: 5,
  updatedAt: null,
  source: 'default',
};

const storedLimits = createStoredValue<PreLiveRiskLimits>({
  key: 'pre_live_risk_limits_v1',
  changeEvent: 'pre-live-risk-limits-change',
  parse(stored) {
    if (stored === undefined) return defaults;
    if (!isRecord(stored)) throw new Error('They are no record.');
    const { maxDailyLoss, maxTradesPerDay, updatedAt, source } = stored;
    const trades = toPositive(maxTradesPerDay);
    return {
      maxDailyLoss: toPositive(maxDailyLoss),
      maxTradesPerDay: trades && Math.max(1, Math.trunc(trades)),
      updatedAt: typeof updatedAt === 'string' ? updatedAt : null,
      source: source === 'default' ? 'default' : 'user',
    };
  },
  // Unreadable limits block trading. The defaults might be looser than what the user chose.
  recover(error) {
    createLogger('PreLiveRiskLimits').error('Failed to read limits:', errorMessage(error, ''));
    return { maxDailyLoss: null, maxTradesPerDay: null, updatedAt: null, source: 'user' };
  },
});

export const readPreLiveRiskLimits = storedLimits.read;
export const subscribePreLiveRiskLimits = storedLimits.subscribe;
export const usePreLiveRiskLimits = (): PreLiveRiskLimits => useStoredValue(storedLimits);
