export { buildChildProcessEnv, buildProxyBypass, buildPythonEnv } from './child-env';
export {
  APP_DATA_ROOT,
  APP_FILES_ROOT,
  APP_ROOT,
  APP_USER_DATA_ROOT,
  resolveConfiguredDataPath,
  resolveRuntimeDataPath,
} from './folders';
export {
  findPython,
  getPythonCandidates,
  isPythonMissing,
  listInstalledPythons,
  type Interpreters,
} from './interpreters';
export {
  ReportedFailure,
  runPythonScript,
  type ScriptFailureTexts,
  type PythonScriptOptions,
  type ScriptAnswer,
} from './run-script';
export { runWithEachInterpreter, type InterpreterWalkOptions } from './each-interpreter';
