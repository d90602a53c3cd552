import path from 'node:path';
import { readTradeStoreConfig } from '../../../local_trade_store_service';
import { resolveRuntimeDataPath } from '../../../python-runtime';

/** The folders of the simulation account, and of the trade store that all brokers share. */
export const readSimulationFolders = () => ({
  account: path.resolve(
    process.env['SIM_BROKER_STORE_ROOT'] || resolveRuntimeDataPath('data', 'simulation_broker'),
  ),
  trades: readTradeStoreConfig().folder,
});
