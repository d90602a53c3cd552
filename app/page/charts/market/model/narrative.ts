import type { MarketData } from '../types';
import { readMacroChange, VOLATILE_INDEX_MOVE, type MarketClimate } from './overview-regime';
import { toPulseLines } from './pulse';

/** `climate` is null while only the scanner's rows are known. */
type Condition = (market: MarketData, climate: MarketClimate | null) => boolean;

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
const conditions: Record<string, Condition> = {
  'Defensive stocks lead while growth is sold.': (_, climate) => climate?.defensivesLead ?? true,
  'Underneath, breadth is weakening.': (market) =>
    readBreadthChanges(market).every((change) => change < 0),
  'Intraday ranges are wide.': (market) => {
    const sessions = readSessions(market);
    return (
      sessions.length === 0 || sessions.some(({ high, low }) => high - low >= WIDE_SESSION_RANGE)
    );
  },
  'Dips are bought quickly.': (market) =>
    readSessions(market).every(({ high, last }) => high - last <= MAX_DIP),
  'Firm commodity prices are lifting energy stocks.': (market) =>
    readMacroChange(market, 'oil') >= 0,
  'Inflows and outflows run side by side.': ({ capitalFlow }) => {
    const known = capitalFlow.filter(({ sampleSize }) => sampleSize > 0);
    const has = (wanted: string) => known.some(({ direction }) => direction === wanted);
    return known.length === 0 || (has('inflow') && has('outflow'));
  },
  'A quiet index hides sharp moves.': (_, climate) =>
    (climate?.widestIndexMove ?? 0) < QUIET_INDEX_MOVE,
  'Single stocks matter more than the index.': (_, climate) =>
    (climate?.widestIndexMove ?? 0) < VOLATILE_INDEX_MOVE,
  'There is neither a broad rally nor a sell-off.': ({ breadth }, climate) =>
    Math.abs((climate ?? breadth).advancingPct - 50) <= 15,
};

/** Leaves out the sentences that the page's figures deny. */
export const filterNarrative = (
  sentences: string[],
  market: MarketData,
  climate: MarketClimate | null,
): string[] => sentences.filter((sentence) => conditions[sentence]?.(market, climate) ?? true);
