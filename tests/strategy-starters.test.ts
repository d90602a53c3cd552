/** Backtests the starter strategies and compares them with trades computed by hand. */
import { expect, test } from 'vitest';
import { etTimeOf, etToInstant } from '../app/shared/market-time';
import {
  backtestStarter,
  runLabScript,
  starterPath,
  type Starter,
} from './helpers/starter-backtest';

/** A line is `[date] time open high low close [volume]`, in Eastern Time. */
function readBars(table: string) {
  let day = '2025-03-07';
  return table
    .trim()
    .split('\n')
    .map((line) => {
      const words = line.trim().split(/\s+/);
      if (words[0]!.includes('-')) day = words.shift()!;
      const [open, high, low, close, volume = 100] = words.slice(1).map(Number);
      return {
        date: new Date(etToInstant(day, words[0])!).toISOString(),
        open,
        high,
        low,
        close,
        volume,
      };
    });
}

/** The range is 99 to 102; the bar before the open doesn't count. */
const openingRange = `
  09:29 100 150 50 100
  09:30 100 101 99 100
  09:44 100 102 100 101`;

const cases: { name: string; starter: Starter; params?: object; bars: string; trades: string[] }[] =
  [
    {
      name: 'the breakout takes the first close above the range, and twice its risk',
      starter: 'opening_range_breakout',
      // Risk 104 - 99 = 5, target 114. 09:48 closes above the range again, but so did 09:47.
      bars: `${openingRange}
      09:45 101 103 101 102
      09:46 102 104 102 104
      09:47 104 115 104 113
      09:48 113 116 113 115`,
      trades: ['96 09:46 104 > 09:47 114 take_profit 960'],
    },
    {
      name: 'the breakout closes at 15:55 and opens nothing after it',
      starter: 'opening_range_breakout',
      bars: `${openingRange}
      09:45 101 103 101 103
      15:53 103 104 103 104
      15:54 104 104 101 101
      15:55 101 105 101 105`,
      trades: ['97 09:45 103 > 15:54 101 session end -194'],
    },
    {
      name: 'the breakout closes before 13:00 on a half day, or on the next day if nothing traded',
      starter: 'opening_range_breakout',
      bars: `
      2025-07-03 09:30 100 102 99 100
      09:44 100 101 100 101
      09:45 101 103 101 103
      12:54 104 104 104 104
      2025-07-07 09:30 100 102 99 100
      09:45 101 103 101 103
      2025-07-08 09:30 102 102 102 102`,
      trades: [
        '97 09:45 103 > 12:54 104 session end 97',
        '97 09:45 103 > 09:30 102 session end -97',
      ],
    },
    {
      name: 'the breakout takes a new range each day, also after the clocks change',
      starter: 'opening_range_breakout',
      params: { orb_minutes: '5' },
      bars: `
      09:30 100 120 80 100
      09:35 100 110 100 110
      2025-03-10 09:30 50 51 49 50
      09:34 50 52 50 52
      09:35 52 53 52 53
      09:36 53 53 48 48.5`,
      trades: ['188 09:35 53 > 09:36 49 stop_loss -752'],
    },
    {
      name: 'the reclaim needs a green bar, and leaves below VWAP',
      starter: 'vwap_reclaim',
      // The first bar holds VWAP at about 100. 09:32 reclaims it, but is red.
      bars: `
      09:30 100 100 100 100 1000000
      09:31 100 100 99 99
      09:32 102 102 101 101
      09:33 101 101 99 99
      09:34 99 101 98 101
      09:35 101 101 99.5 99.5`,
      trades: ['99 09:34 101 > 09:35 99.5 lost vwap -148.5'],
    },
    {
      name: 'the reclaim starts VWAP again after a gap',
      starter: 'vwap_reclaim',
      // VWAP at 09:32 is (50 + 49 + 50) / 3. Stop 49 * 0.999 = 48.951, target 51 + 2 * 2.049.
      bars: `
      15:57 200 200 200 200 1000000
      15:58 200 200 200 200
      15:59 200 200 200 200
      2025-03-10 09:30 50 50 50 50
      09:31 49 49 49 49
      09:32 49 51 49 51
      09:33 51 56 51 56`,
      trades: ['196 09:32 51 > 09:33 55.098 take_profit 803.208'],
    },
    {
      name: 'the reclaim holds without volume',
      starter: 'vwap_reclaim',
      bars: '09:30 100 100 100 100 0 \n 09:31 99 99 99 99 0 \n 09:32 99 101 99 101 0',
      trades: [],
    },
    {
      name: 'the dip buys the cross above 30, and leaves at 55 or at its stop',
      starter: 'rsi_dip_recovery',
      params: { rsi_period: 2 },
      // RSI from 09:32 on: 0, 20, 100, 100, 33, 0, 33, 50.
      bars: `
      09:30 110 110 110 110
      09:31 106 106 106 106
      09:32 102 102 102 102
      09:33 103 103 103 103
      09:34 104 104 104 104
      09:35 106 106 106 106
      09:36 102 102 102 102
      09:37 98 98 98 98
      09:38 100 100 100 100
      09:39 100 100 98 98`,
      trades: [
        '96 09:34 104 > 09:35 106 rsi recovered 192',
        '100 09:38 100 > 09:39 98.5 stop_loss -150',
      ],
    },
  ];

const clock = (date: string) => etTimeOf(date)!.slice(0, 5);

test.each(cases)('$name', async ({ starter, bars: table, trades: expected, ...options }) => {
  const bars = readBars(table);
  const params = { session_start: '09:30', session_end: '16:00', ...options.params };
  const { trades } = await backtestStarter(starter, bars, params);
  expect(
    trades.map(
      ({ quantity, entryDate, entryPrice, exitDate, exitPrice, reason, pnl }) =>
        `${quantity} ${clock(entryDate)} ${entryPrice} > ${clock(exitDate)} ${exitPrice} ${reason} ${pnl}`,
    ),
  ).toEqual(expected);

  // Live, each bar has a new process. Its first signal must match the backtest's first entry.
  const evaluateAt = async (_: unknown, index: number) => {
    const request = {
      strategyPath: starterPath(starter),
      bars: bars.slice(0, index + 1),
      position: { side: 'flat' },
      params,
    };
    const input = JSON.stringify(request);
    const reply = await runLabScript<{ decision: { action: string } }>('live_eval.py', [], {
      input,
    });
    return reply.decision.action;
  };
  const actions = await Promise.all(bars.map(evaluateAt));
  const firstSignal = bars[actions.findIndex((action) => action !== 'hold')]?.date;
  expect(firstSignal).toBe(trades[0]?.entryDate);
});
