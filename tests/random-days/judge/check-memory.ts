import { groupBy } from '../../../app/shared/group-by';
import { etDateOf, formatEtTimestamp } from '../../../app/shared/market-time';
import type { Check } from '.';
import { MAX_EDIT_NEWS_MS } from './check-duties';

/** What a strategy has noted in a run is there in the next one, on the same day and in the same account. */
export const checkMemory: Check = ({ computer }) => {
  const known = computer.runs.filter(({ account }) => account !== null);
  const owners = groupBy(known, (run) => [run.strategyId, run.symbol, run.account].join());
  return [...owners.values()].flatMap((runs) =>
    runs.flatMap(({ strategyId, symbol, at, state, held }, index) => {
      const last = runs[index - 1];
      if (!last || last.stateAfter === state || etDateOf(last.at) !== etDateOf(at)) return [];
      // What it has noted about shares of an earlier day ends with them.
      if (state === '{}' && held === 0 && etDateOf(runs[0].at) !== etDateOf(at)) return [];
      const versions = computer.strategies.list(strategyId, last.at - MAX_EDIT_NEWS_MS, at);
      const text = `${strategyId} had forgotten about ${symbol} that ${last.stateAfter}`;
      return versions.length > 1 ? [] : [`At ${formatEtTimestamp(at)}, ${text}: ${state}.`];
    }),
  );
};
