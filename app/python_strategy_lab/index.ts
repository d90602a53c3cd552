export { bookAccount } from './positions/book';
export { countClosableShares } from './positions/positions';
export { assertStrategyLoads } from './backtest';
export { registerPythonStrategyLab } from './routes';
export { StrategyBarFeed } from './runner/bar-feed';
export { createPythonStrategyRunner } from './runner/runner';
export { clearDeployment, listDeployments, setDeployment } from './storage/deployments';
export {
  getPythonStrategy,
  listPythonStrategies,
  readVersion,
  savePythonStrategy,
} from './storage/registry';
export { slugifyName } from './storage/strategy-files';
export { listSignals } from './storage/signals';
