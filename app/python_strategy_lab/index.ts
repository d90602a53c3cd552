export { countClosableShares } from './positions/positions';
export { registerPythonStrategyLab } from './routes';
export { StrategyBarFeed } from './runner/bar-feed';
export { createPythonStrategyRunner } from './runner/runner';
export { clearDeployment, listDeployments, setDeployment } from './storage/deployments';
export { deletePythonStrategy, listPythonStrategies, savePythonStrategy } from './storage/registry';
export { slugifyName } from './storage/strategy-files';
export { listSignals } from './storage/signals';
export { nameRevision } from './storage/strategy-names';
