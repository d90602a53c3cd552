/** Where the demo account and its fills are kept, fixed when the server starts. */
import path from 'node:path';
import { readTradeStoreConfig } from '../../../local_trade_store_service';
import { resolveRuntimeDataPath } from '../../../python-runtime';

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
