/** Where the demo account and its fills are kept, fixed when the server starts. */
import path from 'node:path';
import { resolveRuntimeDataPath } from '../../../python-runtime';
import { readTradeStoreConfig } from '../../../trade-store-config';

export interface SimulationFolders {
  account: string;
  /** Of all brokers' fills. */
  trades: string;
}

export function readSimulationFolders(env: NodeJS.ProcessEnv = process.env): SimulationFolders {
  return {
    account: path.resolve(
      env['SIM_BROKER_STORE_ROOT'] || resolveRuntimeDataPath('data', 'simulation_broker'),
    ),
    trades: readTradeStoreConfig(env).folder,
  };
}
