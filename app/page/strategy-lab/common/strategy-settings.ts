/** Reads a saved strategy's state, session and trade size. */
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { defaultSession, REGULAR_SESSION } from '../../../shared/session-window';

const DEFAULT_NOTIONAL = 10_000;
const MAX_SYMBOL_LENGTH = 10;

export const defaultDeployConfig = {
  evaluateEverySecs: 60,
  ignoreOpenPosition: false,
};

export const isActive = ({ deployment }: PythonStrategyMeta) => deployment?.active === true;

/** Checks only the format: 25:70 passes. */
function parseHhMm(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : '';
  return /^\d{1,2}:\d{2}$/.test(text) ? text : null;
}

/** The session of the params, or else of the last deployment. Either end may be missing. */
export function findSession({ symbol, params, deployment }: PythonStrategyMeta) {
  const start = parseHhMm(params['session_start']) ?? deployment?.sessionStart;
  const end = parseHhMm(params['session_end']) ?? deployment?.sessionEnd;
  const { sessionStart, sessionEnd } = REGULAR_SESSION;
  // Starters have stock market hours by default, which don't apply to crypto pairs.
  const isCopied = !deployment && start === sessionStart && end === sessionEnd;
  if (!isCopied) return { start, end };
  const session = defaultSession(symbol);
  return { start: session.sessionStart, end: session.sessionEnd };
}

export function sessionOrDefault(strategy: PythonStrategyMeta) {
  const { start, end } = findSession(strategy);
  const { sessionStart, sessionEnd } = defaultSession(strategy.symbol);
  return { sessionStart: start ?? sessionStart, sessionEnd: end ?? sessionEnd };
}

export function defaultBacktestNotional({ params }: PythonStrategyMeta): number {
  const notional = Number(params['position_notional'] ?? params['initial_capital']);
  return Number.isFinite(notional) && notional > 0 ? notional : DEFAULT_NOTIONAL;
}

/**
 * Cleans text typed into a symbol field, such as BTC/USD. Keeps characters as in CL=F, so that the whole symbol is
 * rejected.
 */
export function sanitizeStarterSymbol(text: string): string {
  return text
    .toUpperCase()
    .replace(/^(\w+)\//, '$1-')
    .replace(/[^A-Z0-9.=^-]/g, '')
    .slice(0, MAX_SYMBOL_LENGTH);
}
