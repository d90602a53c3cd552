import type { BacktestReply, PythonStrategyMeta } from '../../../shared/python-strategies';
import { postStrategyBacktest, requestErrorMessage } from '../../foundation/api';
import { defaultBacktestNotional, sessionOrDefault } from '../common/strategy-settings';
import { backtestDateWindow, type BacktestWindow } from './date-window';

/** A finished run: it has a result or an error. */
export interface BacktestRunRecord {
  period: BacktestWindow;
  startDate: string;
  endDate: string;
  result?: Partial<BacktestReply>;
  error?: string;
}

/** Never rejects. A notional that isn't above 0 falls back to the strategy's. */
export async function runStrategyBacktest(
  strategy: PythonStrategyMeta,
  period: BacktestWindow,
  notionalText: string,
  signal: AbortSignal,
): Promise<BacktestRunRecord> {
  const dates = backtestDateWindow(period);
  const typed = Number(notionalText);
  const notional = Number.isFinite(typed) && typed > 0 ? typed : defaultBacktestNotional(strategy);
  const { sessionStart, sessionEnd } = sessionOrDefault(strategy);
  try {
    const request = {
      symbol: strategy.symbol ?? undefined,
      barSize: strategy.barSize,
      ...dates,
      params: {
        ...strategy.params,
        // As in the activation form, since a starter's default hours don't suit crypto pairs.
        session_start: sessionStart,
        session_end: sessionEnd,
        position_notional: notional,
      },
    };
    const result = await postStrategyBacktest(strategy.id, request, signal);
    return { period, ...dates, result };
  } catch (error) {
    return { period, ...dates, error: requestErrorMessage(error, 'failed') };
  }
}
