/** The ready-made strategies. Once added, a starter is an ordinary saved strategy. */
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { toStrategySlug } from '../../../shared/strategy-slug';
import openingRangeBreakout from '../../../python_strategy_lab/examples/opening_range_breakout.py?raw';
import rsiDipRecovery from '../../../python_strategy_lab/examples/rsi_dip_recovery.py?raw';
import vwapReclaim from '../../../python_strategy_lab/examples/vwap_reclaim.py?raw';

export interface StarterStrategy {
  key: 'orb' | 'vwapReclaim' | 'rsiDip';
  /** Saved in English regardless of the UI language, like the description. */
  name: string;
  symbol: string;
  barSize: string;
  params: Record<string, number | string>;
  description: string;
  code: string;
}

const market = { symbol: 'SOXL', barSize: '1 min' };
const session = { session_start: '09:30', session_end: '16:00' };

export const starterStrategies: readonly StarterStrategy[] = [
  {
    key: 'orb',
    name: 'Opening Range Breakout',
    ...market,
    params: { orb_minutes: 15, risk_reward: 2, ...session },
    description:
      'Waits out the first 15 minutes after the open, then buys the first close above that opening range high. Stop under the range low, target twice the risk, and it flattens by the session end.',
    code: openingRangeBreakout,
  },
  {
    key: 'vwapReclaim',
    name: 'VWAP Reclaim',
    ...market,
    params: { risk_reward: 2, stop_buffer_pct: 0.001, ...session },
    description:
      'Goes long when price reclaims the session VWAP on a green bar. Stop just under the entry bar low, target twice the risk, and it exits early if price loses VWAP again.',
    code: vwapReclaim,
  },
  {
    key: 'rsiDip',
    name: 'RSI Dip Recovery',
    ...market,
    params: { rsi_period: 14, oversold: 30, exit_rsi: 55, stop_pct: 1.5, ...session },
    description:
      'Buys the recovery out of an oversold dip: enters when RSI crosses back up through 30, protects with a 1.5% stop, and exits once RSI recovers to neutral.',
    code: rsiDipRecovery,
  },
];

export const starterStrategyName = ({ name }: StarterStrategy, symbol: string) =>
  `${name} (${symbol})`;

/**
 * Returns the saved strategy that matches the starter and symbol, or that adding it would
 * overwrite.
 */
export function findAddedStarter(
  strategies: PythonStrategyMeta[],
  template: StarterStrategy,
  symbol: string,
): PythonStrategyMeta | undefined {
  const name = starterStrategyName(template, symbol).toLowerCase();
  const ids = [toStrategySlug(name)];
  // The example strategy that the server creates in an empty lab.
  if (template.key === 'vwapReclaim' && symbol === 'SOXL') ids.push('vwap-reclaim-demo');
  return strategies.find(
    (saved) => ids.includes(saved.id) || saved.name?.trim().toLowerCase() === name,
  );
}
