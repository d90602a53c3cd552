/** Backtests each starter on three months of 1-minute bars. The target is under 10 s each. */
import { addDays } from '../app/shared/calendar-dates';
import { etToInstant } from '../app/shared/market-time';
import { isTradingDay } from '../app/shared/trading-calendar';
import { backtestStarter, starters } from '../tests/helpers/starter-backtest';

/**
 * Builds one random walk of minute bars, beginning at a price of 100, and passes the same array to
 * each starter in turn, so the times of one run are comparable. Prices differ from run to run, and
 * trade counts can too.
 */
const SESSION_MINUTES = 390;

const bars = [];
let close = 100;
for (let day = '2025-03-03'; day < '2025-06-03'; day = addDays(day, 1)) {
  for (let minute = 0; minute < SESSION_MINUTES && isTradingDay(day); minute += 1) {
    const open = close;
    // The factor stays within 0.1 % of 1: a bar that opens at 100 closes between 99.9 and 100.1.
    close = open * (1 + (Math.random() - 0.5) / 500);
    const date = new Date(etToInstant(day, '09:30')! + minute * 60_000).toISOString();
    bars.push({
      date,
      open,
      high: Math.max(open, close),
      low: Math.min(open, close),
      close,
      volume: 1000,
    });
  }
}

for (const starter of starters) {
  const startedAt = performance.now();
  const { summary } = await backtestStarter(starter, bars, {});
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
  console.log(`${starter}: ${bars.length} bars, ${summary.trades} trades, ${seconds} s`);
}
