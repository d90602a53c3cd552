/** The regime of the whole market, by breadth, indices, sectors and funds. */
import { etDateOf } from '../../../../shared/market-time';
import { isFigure } from '../../../foundation/format';
import type { MarketData, MarketRegime } from '../types';

const DEFENSIVE_SECTORS = ['XLP', 'XLU', 'XLV'];
const GROWTH_SECTORS = ['XLK', 'XLC', 'XLY'];

/** In percent, as all changes here. */
const MIN_MARKET_MOVE = 0.3;
const MIN_RALLY = 0.5;
export const VOLATILE_INDEX_MOVE = 1.5;
const VOLATILE_VIX_RISE = 10;
const MIN_LEAD = 0.3;
/** Between the best sector and the worst. */
const WIDE_SECTOR_GAP = 3;

export interface MarketClimate {
  /** The median change of the indices, since one of them can move alone. */
  indexChange: number;
  /** The largest move of an index, up or down. */
  widestIndexMove: number;
  /** The share of advancing stocks; before the open, of sectors that rose in the last session. */
  advancingPct: number;
  regime: MarketRegime | null;
  /** Whether growth stocks fell, and defensive ones did better. */
  defensivesLead: boolean;
}

const meanOf = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

function medianOf(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = (sorted.length - 1) / 2;
  return (sorted[Math.floor(middle)]! + sorted[Math.ceil(middle)]!) / 2;
}

const changesOf = (quotes: { changePct: number }[]) => quotes.map(({ changePct }) => changePct);

/** Zero for a quote of another session: before the open, oil and the VIX already move. */
export function readMacroChange({ macro, pricedAt }: MarketData, key: string): number {
  const quote = macro.find((one) => one.key === key);
  return quote && etDateOf(quote.pricedAt) === etDateOf(pricedAt) ? quote.changePct : 0;
}

/** Sectors stand in for missing indices, and the other way round. Null without either. */
export function readMarketClimate(market: MarketData): MarketClimate | null {
  const { indices, sectors, breadth, capitalFlow } = market;
  const [indexMoves, sectorMoves] = [
    changesOf(indices.length > 0 ? indices : sectors),
    changesOf(sectors.length > 0 ? sectors : indices),
  ];
  if (indexMoves.length === 0) return null;

  const indexChange = medianOf(indexMoves);
  const widestIndexMove = Math.max(...changesOf(indices).concat(indexChange).map(Math.abs));
  const risingSectorsPct =
    (100 * sectorMoves.filter((move) => move > 0).length) / sectorMoves.length;
  const meanOfSectors = (symbols: string[]) =>
    meanOf(changesOf(sectors.filter(({ symbol }) => symbols.includes(symbol))));
  const fundChange = (key: string) => capitalFlow.find((group) => group.key === key)?.avgChangePct;
  const [best, worst] = [Math.max(...sectorMoves), Math.min(...sectorMoves)];
  /** How far a group is ahead of the market; zero unless it is ahead of all sectors. */
  const leadOf = (change: number | null | undefined) =>
    isFigure(change) && change > 0 && change >= best ? change - indexChange : 0;

  const isOfSameSession = market.hasMarketBreadth && breadth.session !== 'premarket';
  const advancingPct = isOfSameSession ? breadth.advancingPct : risingSectorsPct;

  function findRegime(): MarketRegime | null {
    if (advancingPct < 40 && indexChange < -MIN_MARKET_MOVE) return 'risk_off';
    const isBroad = advancingPct > 65 && risingSectorsPct > 60;
    if (isBroad && indexChange > MIN_RALLY) return 'broad_rally';
    const vixChange = readMacroChange(market, 'vix');
    const isVolatile = widestIndexMove >= VOLATILE_INDEX_MOVE || vixChange >= VOLATILE_VIX_RISE;
    if (isVolatile && vixChange >= 0) return 'volatility';

    const strong = sectorMoves.filter((move) => move > MIN_MARKET_MOVE).length;
    const weak = sectorMoves.filter((move) => move < -MIN_MARKET_MOVE).length;
    const isTornApart = best > 0 && worst < 0 && best - worst >= WIDE_SECTOR_GAP;
    if ((strong >= 2 && weak >= 2) || isTornApart) return 'sector_rotation';
    // A leader lifts no falling market.
    if (indexChange < 0 || advancingPct < 50) return null;

    const energyChange = sectors.find(({ symbol }) => symbol === 'XLE')?.changePct;
    if (leadOf(energyChange) > 1) return 'energy';
    const [chipLead, aiLead] = [leadOf(fundChange('semiconductors')), leadOf(fundChange('ai'))];
    if (Math.max(chipLead, aiLead) < MIN_LEAD) return null;
    return chipLead >= aiLead ? 'semiconductors' : 'ai_infrastructure';
  }

  const growthChange = meanOfSectors(GROWTH_SECTORS);
  return {
    indexChange,
    widestIndexMove,
    advancingPct,
    regime: findRegime(),
    defensivesLead: growthChange < 0 && meanOfSectors(DEFENSIVE_SECTORS) > growthChange,
  };
}
