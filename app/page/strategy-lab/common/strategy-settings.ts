/** Reads a saved strategy's state, session and trade size. */
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { DEFAULT_SESSION_END, DEFAULT_SESSION_START } from '../../../shared/session-window';

const DEFAULT_NOTIONAL = 10_000;
const MAX_SYMBOL_LENGTH = 10;

export const defaultDeployConfig = {
  evaluateEverySecs: 60,
  sessionStart: DEFAULT_SESSION_START,
  sessionEnd: DEFAULT_SESSION_END,
  ignoreOpenPosition: false,
};

export const isActive = ({ deployment }: PythonStrategyMeta) => deployment?.active === true;

/** Checks the form only: 25:70 passes. */
function parseHhMm(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : '';
  return /^\d{1,2}:\d{2}$/.test(text) ? text : null;
}

/** The session of the params, else that of the last deployment; either end may be missing. */
export function findSession({ params, deployment }: PythonStrategyMeta) {
  return {
    start: parseHhMm(params['session_start']) ?? deployment?.sessionStart,
    end: parseHhMm(params['session_end']) ?? deployment?.sessionEnd,
  };
}

export function sessionOrDefault(strategy: PythonStrategyMeta) {
  const { start, end } = findSession(strategy);
  return {
    sessionStart: start ?? defaultDeployConfig.sessionStart,
    sessionEnd: end ?? defaultDeployConfig.sessionEnd,
  };
}

export function defaultBacktestNotional({ params }: PythonStrategyMeta): number {
  const notional = Number(params['position_notional'] ?? params['initial_capital']);
  return Number.isFinite(notional) && notional > 0 ? notional : DEFAULT_NOTIONAL;
}

/** Cleans what is typed into one of the lab's symbol fields. CL=F stays, to be refused as a whole. */
export function sanitizeStarterSymbol(text: string): string {
  return text
    .toUpperCase()
    .replace(/[^A-Z0-9.=^-]/g, '')
    .slice(0, MAX_SYMBOL_LENGTH);
}
