import type { MarketStoryFigures } from '../../shared/market-story';
import { readList, readRecord, readText, toAmountOrNull } from '../../shared/value-readers';

/** The changes that a story was written for, so that the page can tell when they have turned. */
export function readStoryFigures(context: Record<string, unknown>): MarketStoryFigures {
  const recordsOf = (name: string) => readList(context[name]).map(readRecord);
  const changes = [...recordsOf('aiWatch'), ...recordsOf('topMovers')].flatMap((row) => {
    const change = toAmountOrNull(row['changePct']);
    return change === null ? [] : [[readText(row['symbol']), change] as const];
  });
  return {
    indexChange: toAmountOrNull(recordsOf('indices')[0]?.['changePct']),
    changes: Object.fromEntries(changes),
  };
}
