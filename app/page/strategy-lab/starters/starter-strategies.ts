/** The ready-made strategies. Once added, a starter is an ordinary saved strategy. */
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { starterTexts } from '../../../shared/starter-texts';
import { toStrategySlug } from '../../../shared/strategy-slug';
import openingRangeBreakout from '../../../python_strategy_lab/examples/opening_range_breakout.py?raw';
import rsiDipRecovery from '../../../python_strategy_lab/examples/rsi_dip_recovery.py?raw';
import vwapReclaim from '../../../python_strategy_lab/examples/vwap_reclaim.py?raw';

export interface StarterStrategy {
  key: 'orb' | 'vwapReclaim' | 'rsiDip';
  symbol: string;
  barSize: string;
  params: Record<string, number | string>;
  code: string;
}

const market = { symbol: 'SOXL', barSize: '1 min' };
const session = { session_start: '09:30', session_end: '16:00' };

export const starterStrategies: readonly StarterStrategy[] = [
  {
    key: 'orb',
    ...market,
    params: { orb_minutes: 15, risk_reward: 2, ...session },
    code: openingRangeBreakout,
  },
  {
    key: 'vwapReclaim',
    ...market,
    params: { risk_reward: 2, stop_buffer_pct: 0.001, ...session },
    code: vwapReclaim,
  },
  {
    key: 'rsiDip',
    ...market,
    params: { rsi_period: 14, oversold: 30, exit_rsi: 55, stop_pct: 1.5, ...session },
    code: rsiDipRecovery,
  },
];

/** Saved in English regardless of the UI language, like the description. */
export const starterStrategyName = ({ key }: StarterStrategy, symbol: string) =>
  `${starterTexts[`strategyLab.starters.${key}.name`].en} (${symbol})`;

export const starterDescription = ({ key }: StarterStrategy) =>
  starterTexts[`strategyLab.starters.${key}.description`].en;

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
