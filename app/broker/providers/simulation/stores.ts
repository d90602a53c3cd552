/** Runs the two Python scripts that store the account and its fills. */
import path from 'node:path';
import type { Logger } from '../../../platform/logger';
import { APP_FILES_ROOT, runPythonScript, type ScriptAnswer } from '../../../python-runtime';
import { AppError } from '../../../shared/errors';
import { readText } from '../../../shared/value-readers';
import type { SimulationHistoryFilters } from '../../types';
import { appendHistory, readHistoryFills, type AccountHistory } from './account-history';
import type { SimulationFolders } from './config';
import type { SimulationExecution, SimulationState } from './state';

const ACCOUNT_SCRIPT = path.join(APP_FILES_ROOT, 'simulation_broker_store.py');
const TRADES_SCRIPT = path.join(APP_FILES_ROOT, 'trade_data_store.py');

export type SimulationStores = ReturnType<typeof createSimulationStores>;

export function createSimulationStores(folders: SimulationFolders, logger: Logger) {
  const runAccountScript = (args: string[], input?: SimulationState) =>
    runPythonScript(ACCOUNT_SCRIPT, ['--root', folders.account, ...args], { logger, input });
  const runTradesScript = (args: string[], input?: { executions: SimulationExecution[] }) => {
    const allArgs = ['--root', folders.trades, '--source', 'simulation', ...args];
    return runPythonScript(TRADES_SCRIPT, allArgs, { logger, input });
  };

  return {
    /** Returns null when no account was ever saved. */
    async loadAccount(): Promise<SimulationState | null> {
      const { state } = (await runAccountScript(['load-state'])) as { state?: unknown };
      const account = (state ?? null) as SimulationState | null;
      if (account && account.schemaVersion !== 1) {
        throw new AppError('The simulation account was saved by a newer version of the app.');
      }
      return account;
    },
    async saveAccount(state: SimulationState): Promise<void> {
      await runAccountScript(['save-state', '--input', '-'], state);
    },
    /** Keeps orders and fills that have left the account. */
    appendHistory: (history: AccountHistory) => appendHistory(folders.account, history),
    readHistoryFills: (epochId: string) => readHistoryFills(folders.account, epochId),
    /** Idempotent: a fill that is already stored isn't duplicated. */
    async saveFills(executions: SimulationExecution[]): Promise<void> {
      await runTradesScript(['upsert-simulation-json', '--input', '-'], { executions });
    },
    queryFills({ date, month, symbol }: SimulationHistoryFilters): Promise<ScriptAnswer> {
      const filters = Object.entries({ date, month, symbol })
        .map(([name, value]) => [`--${name}`, readText(value)] as const)
        .filter(([, value]) => value !== '');
      return runTradesScript(['query-trades', ...filters.flat()]);
    },
  };
}
