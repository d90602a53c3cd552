import { groupBy } from '../../../app/shared/group-by';
import { etDateOf, formatEtTimestamp } from '../../../app/shared/market-time';
import type { StrategyRun } from '../strategies/runs';
import type { Check, Evidence } from '.';
import { countOwn, isUntraced } from './moments';
import { NEWS_MS } from './references';

/**
 * A strategy waits for its account, since it would remember an entry that can't be sent. What it has noted in a run
 * is there in the next one, in the same account.
 */
export const checkMemory: Check = (evidence) => [
  ...listUnknowing(evidence),
  ...listForgotten(evidence),
];

/** What follows prices goes on with the position that it knows. */
const listUnknowing = ({ computer: { runs, strategies } }: Evidence) =>
  runs.flatMap(({ strategyId: id, symbol, at, knowsAccount }) =>
    knowsAccount || strategies.list(id, at, at)[0]?.plan.kind === 'rules'
      ? []
      : [`At ${formatEtTimestamp(at)}, ${id} ran on ${symbol} without knowing the account.`],
  );

function listForgotten(evidence: Evidence): string[] {
  const known = evidence.computer.runs.filter(({ account }) => account !== null);
  const owners = groupBy(known, (run) => [run.strategyId, run.symbol, run.account].join());
  return [...owners.values()].flatMap((runs) =>
    runs.flatMap((run, index) => {
      const last = runs[index - 1];
      if (!last || last.stateAfter === run.state) return [];
      if (mayForget(evidence, runs.slice(0, index), run)) return [];
      const { strategyId, symbol, at, state } = run;
      const time = formatEtTimestamp(at);
      return [
        `At ${time}, ${strategyId} had forgotten ${last.stateAfter} about ${symbol}: ${state}.`,
      ];
    }),
  );
}

/**
 * Whether its code has changed, or the day, while it had no shares of its own to look after and had
 * noted no entry. If an entry can't be sent because nobody can read the account, the strategy decides again
 * with what it knew before.
 */
function mayForget(evidence: Evidence, runs: readonly StrategyRun[], run: StrategyRun): boolean {
  const [first] = runs;
  const lastNoting = runs.findLast(({ state, stateAfter }) => state !== stateAfter);
  const hasNotedEntry = evidence.sent.some(
    ({ run: asking, isEntry }) =>
      isEntry &&
      asking &&
      runs.includes(asking) &&
      asking.state !== asking.stateAfter &&
      etDateOf(asking.at) === etDateOf(run.at),
  );
  return (
    runs.at(-1)!.code !== run.code ||
    (lastNoting?.state === run.state &&
      lastNoting.ask?.action === 'enter' &&
      !evidence.sent.some((order) => order.run === lastNoting)) ||
    (etDateOf(first!.at) !== etDateOf(run.at) &&
      !hasNotedEntry &&
      // They may have come or gone right then.
      (evidence.market.splits.length > 0 ||
        cameUntraced(evidence, runs.at(-1)!, run) ||
        [run.at - NEWS_MS, run.at].some((at) => countOwn(evidence, { ...run, at }) <= 0)))
  );
}

/**
 * Whether its shares have come since its last run, while nobody could read any fill, and others traded in the other
 * direction. What is left of them all doesn't tell whose it is.
 */
function cameUntraced(evidence: Evidence, last: StrategyRun, run: StrategyRun): boolean {
  const untraced = evidence.fills
    .filter(({ symbol, time }) => symbol === run.symbol && time > last.at && time < run.at)
    .filter((fill) => isUntraced(evidence, fill, run.at));
  return countOwn(evidence, last) <= 0 && new Set(untraced.map(({ side }) => side)).size > 1;
}
