/** The folders of the simulation account and of the trade store, read once at server start. */
import path from 'node:path';
import { readTradeStoreConfig } from '../../../local_trade_store_service';
import { resolveRuntimeDataPath } from '../../../python-runtime';

export interface SimulationFolders {
  account: string;
  /** The trade store, shared by all brokers. */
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
