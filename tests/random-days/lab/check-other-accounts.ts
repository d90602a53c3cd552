import { etToInstant, formatEtTimestamp } from '../../../app/shared/market-time';
import type { StrategyActivityReply } from '../../../app/shared/python-strategies';
import type { Computer } from '../day/computer';
import { divideShares } from '../judge/divide-shares';
import { LAB_PATH } from './lab-book';

const BAR_MS = 60_000;

/**
 * A strategy decides on each bar once: a look at another account brings no second signal, unless the strategy holds
 * shares of its own there.
 */
export async function checkOtherAccounts(computer: Computer): Promise<string[]> {
  const { accounts, activeAccounts, lab, market } = computer;
  const accountAt = (time: number) => activeAccounts.list(time, time)[0]!;
  const signals = await lab.listSignals();
  const faults: string[] = [];
  for (const { id, symbol, runs } of lab.strategies) {
    const { activity } = await computer.ask<StrategyActivityReply>(`${LAB_PATH}/${id}/activity`);
    const decisions = [...activity.matchAll(/^(\S+) (\S+) ET .* bar=(\S+)$/gm)].map(
      ([, date, time, bar]) => ({ at: etToInstant(date!, time)!, bar: Date.parse(bar!) }),
    );
    for (const { createdAt, kind } of signals.filter(({ strategyId }) => strategyId === id)) {
      const at = Date.parse(createdAt);
      const account = accountAt(at);
      const broker = accounts[account];
      // A new start begins with the newest bar again.
      const startedAt = runs.findLast(({ from }) => from <= at)!.from;
      const elsewhere = decisions.findLast(
        (one) => one.at >= startedAt && one.at <= at && accountAt(one.at) !== account,
      );
      // An account that was reset has forgotten what it held.
      if (!elsewhere || at < (broker.startedAt ?? 0)) continue;
      const hasNewBar = market
        .barsOf(symbol, BAR_MS / 1000, { from: elsewhere.bar + BAR_MS, to: at }, at)
        .some(({ date }) => Date.parse(date) + BAR_MS <= at);
      const own = { computer: { ...computer, broker }, signals, until: at };
      if (hasNewBar || divideShares(symbol, own).sharesOf(id) !== 0) continue;
      faults.push(
        `At ${formatEtTimestamp(at)}, ${id} asked for an ${kind} in ${symbol} at ${account}, though it had ` +
          'decided on that bar elsewhere.',
      );
    }
  }
  return faults;
}
