export { registerPythonStrategyLab } from './routes';
export { clearDeployment, setDeployment } from './storage/deployments';
export { deletePythonStrategy, listPythonStrategies, savePythonStrategy } from './storage/registry';
export { slugifyName } from './storage/strategy-files';
