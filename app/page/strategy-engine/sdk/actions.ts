import type { StrategyAction, StrategySignalDirection } from '../../../shared/strategy-evaluations';
import { isPlainRecord } from '../plain-data';

type Fields = Record<string, unknown>;

export function isSignalDirection(value: unknown): value is StrategySignalDirection {
  return value === 'long' || value === 'short' || value === 'exit';
}

const ownFields = ['summary', 'message', 'direction', 'signal'];

/** Reads an action that is passed as one object. Its other fields become the payload. */
function describe(fields: Fields, fallback: string) {
  const text = fields['summary'] ?? fields['message'];
  const others = Object.entries(fields).filter(([key]) => !ownFields.includes(key));
  const rest = others.length > 0 ? Object.fromEntries(others) : undefined;
  return {
    summary: typeof text === 'string' && text.trim() ? text : fallback,
    payload: isPlainRecord(fields['payload']) ? fields['payload'] : rest,
  };
}

export const actions = Object.freeze({
  alert(summary: string | Fields, payload?: Fields): StrategyAction {
    return typeof summary === 'string'
      ? { type: 'alert', summary, payload }
      : { type: 'alert', ...describe(summary, 'Signal monitor alert.') };
  },

  signal(
    direction: StrategySignalDirection | Fields,
    summary = 'Directional signal.',
    payload?: Fields,
  ): StrategyAction {
    if (typeof direction === 'string') {
      return { type: 'signal', summary, payload, signal: direction };
    }
    const named = direction['direction'] ?? direction['signal'];
    return {
      type: 'signal',
      ...describe(direction, summary),
      signal: isSignalDirection(named) ? named : undefined,
    };
  },

  log(summary: string, payload?: Fields): StrategyAction {
    return { type: 'log', summary, payload };
  },
});
