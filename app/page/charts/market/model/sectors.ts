/*
 * Assigns market rows to themes by case-insensitive partial matches on sector, industry or name,
 * helped by fixed symbol lists for AI and chips.
 */
import type { MarketRow } from '../types';

/**
 * Separate the symbols by single spaces and write them in capitals: has() compares exactly, and
 * normalizeRows puts symbols in upper case.
 */
const symbolSet = (symbols: string) => new Set(symbols.split(' '));

const aiInfrastructureSymbols = symbolSet(
  'NVDA AVGO SMCI PLTR MSFT GOOGL GOOG META ANET VRT DELL AMD MU TSM CRWD NOW ORCL SNOW ARM AI',
);

const semiconductorSymbols = symbolSet(
  'NVDA AMD AVGO MU TSM ASML SMCI INTC QCOM MRVL TXN ARM NXPI ADI LRCX AMAT KLAC ON MCHP SOXL',
);

/** A row may belong to several groups. */
export const sectorMatchers = {
  healthcare: ({ sector }) => /health|pharma|biotech|medical/i.test(sector),
  energy: ({ sector }) => /energy|oil|gas/i.test(sector),
  financials: ({ sector }) => /financ|bank|insurance/i.test(sector),
  technology: ({ sector }) => /technolog|software|communication/i.test(sector),
  ai: ({ symbol, name }) =>
    aiInfrastructureSymbols.has(symbol) || /data ?center|cloud|artificial/i.test(name),
  // Either test is enough, so AMD matches even when its industry is 'Unknown'.
  semiconductors: ({ symbol, industry }) =>
    /semiconduct/i.test(industry) || semiconductorSymbols.has(symbol),
  consumer: ({ sector }) => /consumer|retail/i.test(sector),
} satisfies Record<string, (row: MarketRow) => boolean>;
