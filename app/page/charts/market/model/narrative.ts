import type { MarketData } from '../types';
import { readMacroChange, VOLATILE_INDEX_MOVE, type MarketClimate } from './overview-regime';
import { toPulseLines } from './pulse';

/** `climate` is null while only the scanner's rows are known. */
export type Condition = (market: MarketData, climate: MarketClimate | null) => boolean;

/** In percent. */
const QUIET_INDEX_MOVE = 1;
const WIDE_SESSION_RANGE = 1;
const MAX_DIP = 0.5;

/** The session's high, low and last change of each line in the session pulse. */
const readSessions = ({ pulse }: MarketData) =>
  toPulseLines(pulse?.series ?? []).map(({ points, lastPct }) => {
    const values = points.map(({ value }) => value);
    return { high: Math.max(...values), low: Math.min(...values), last: lastPct };
  });

/** How much more stocks advance than at the previous close, and than at today's first sample. */
function readBreadthChanges({ breadth, breadthTrend }: MarketData): number[] {
  const { samples = [], previous } = breadthTrend ?? {};
  const earlier = [previous, samples.length > 1 && samples[0]];
  return earlier.flatMap((sample) => (sample ? breadth.advancingPct - sample.advancingPct : []));
}

/** What must hold for a sentence beside its regime. Figures that are missing deny nothing. */
export const conditions = {
  defensivesLead: (_, climate) => climate?.defensivesLead ?? true,
  breadthWeakens: (market) => readBreadthChanges(market).every((change) => change < 0),
  rangesAreWide: (market) => {
    const sessions = readSessions(market);
    return (
      sessions.length === 0 || sessions.some(({ high, low }) => high - low >= WIDE_SESSION_RANGE)
    );
  },
  dipsAreBought: (market) => readSessions(market).every(({ high, last }) => high - last <= MAX_DIP),
  oilIsFirm: (market) => readMacroChange(market, 'oil') >= 0,
  flowsDiffer: ({ capitalFlow }) => {
    const known = capitalFlow.filter(({ sampleSize }) => sampleSize > 0);
    const has = (wanted: string) => known.some(({ direction }) => direction === wanted);
    return known.length === 0 || (has('inflow') && has('outflow'));
  },
  indexIsQuiet: (_, climate) => (climate?.widestIndexMove ?? 0) < QUIET_INDEX_MOVE,
  indexIsCalm: (_, climate) => (climate?.widestIndexMove ?? 0) < VOLATILE_INDEX_MOVE,
  breadthIsEven: ({ breadth }, climate) => Math.abs((climate ?? breadth).advancingPct - 50) <= 15,
} satisfies Record<string, Condition>;
