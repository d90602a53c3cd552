/** The regime of the whole market, by breadth, indices, sectors and funds. */
import { isFigure } from '../../../foundation/format';
import type { MarketData, MarketRegime } from '../types';

const DEFENSIVE_SECTORS = ['XLP', 'XLU', 'XLV'];
const GROWTH_SECTORS = ['XLK', 'XLC', 'XLY'];

/** In percent, as all changes here. */
const MIN_MARKET_MOVE = 0.3;
const MIN_RALLY = 0.5;
const VOLATILE_MARKET_MOVE = 1.5;
const VOLATILE_VIX_RISE = 10;
const MIN_LEAD = 0.3;

export interface MarketClimate {
  /** The mean change of the indices. */
  indexChange: number;
  /** The share of advancing stocks; before the open, of sectors that rose in the last session. */
  advancingPct: number;
  /** Null when no regime fits. */
  regime: MarketRegime | null;
  /** Whether growth stocks fell, and defensive ones did better. */
  defensivesLead: boolean;
}

const meanOf = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

/** Null without indices or sectors. */
export function readMarketClimate(market: MarketData): MarketClimate | null {
  const { indices, sectors, breadth, macro, capitalFlow } = market;
  if (indices.length === 0 || sectors.length === 0) return null;

  const indexChange = meanOf(indices.map(({ changePct }) => changePct));
  const moves = sectors.map(({ changePct }) => changePct);
  const shareOfSectors = (matches: (move: number) => boolean) =>
    (100 * moves.filter(matches).length) / moves.length;
  const meanOfSectors = (symbols: string[]) =>
    meanOf(sectors.filter(({ symbol }) => symbols.includes(symbol)).map((one) => one.changePct));
  const macroChange = (key: string) => macro.find((quote) => quote.key === key)?.changePct ?? 0;
  const leadOf = (change: number | null | undefined) =>
    isFigure(change) && change > 0 ? change - indexChange : 0;
  const fundChange = (key: string) => capitalFlow.find((group) => group.key === key)?.avgChangePct;

  const isOfSameSession = market.hasMarketBreadth && breadth.session !== 'premarket';
  const advancingPct = isOfSameSession ? breadth.advancingPct : shareOfSectors((move) => move > 0);

  function findRegime(): MarketRegime | null {
    if (advancingPct < 40 && indexChange < -MIN_MARKET_MOVE) return 'risk_off';
    const isBroad = advancingPct > 65 && shareOfSectors((move) => move > 0) > 60;
    if (isBroad && indexChange > MIN_RALLY) return 'broad_rally';
    const isVolatile = Math.abs(indexChange) >= VOLATILE_MARKET_MOVE;
    if (isVolatile || macroChange('vix') >= VOLATILE_VIX_RISE) return 'volatility';
    const strong = moves.filter((move) => move > MIN_MARKET_MOVE).length;
    const weak = moves.filter((move) => move < -MIN_MARKET_MOVE).length;
    if (strong >= 2 && weak >= 2) return 'sector_rotation';
    // A leader lifts no falling market.
    if (indexChange < 0 || advancingPct < 50) return null;

    const energyChange = sectors.find(({ symbol }) => symbol === 'XLE')?.changePct;
    if (leadOf(energyChange) > 1 && macroChange('oil') >= 0) return 'energy';
    const [chipLead, aiLead] = [leadOf(fundChange('semiconductors')), leadOf(fundChange('ai'))];
    if (Math.max(chipLead, aiLead) < MIN_LEAD) return null;
    return chipLead >= aiLead ? 'semiconductors' : 'ai_infrastructure';
  }

  const growthChange = meanOfSectors(GROWTH_SECTORS);
  return {
    indexChange,
    advancingPct,
    regime: findRegime(),
    defensivesLead: growthChange < 0 && meanOfSectors(DEFENSIVE_SECTORS) > growthChange,
  };
}
