import type { MarketHero, MarketRegime } from '../types';

export type HeroCopy = Pick<MarketHero, 'themeLabel' | 'headline' | 'narrative'>;

export const loadingCopy: HeroCopy = {
  themeLabel: 'Market Intelligence',
  headline: ['Market Intelligence', 'is loading', 'live scanner data.'],
  narrative: [
    'Live opportunities will appear as soon as the scanner returns valid rows.',
    'ETF Capital Flow, AI Watch, and breadth stay neutral until real market data lands.',
  ],
};

export const noDataCopy: HeroCopy = {
  themeLabel: 'No Market Data',
  headline: ['No market data', 'from the last scan.'],
  narrative: ["Open the scanner to scan again, or to widen the scan's criteria."],
};

/** For a market in which no regime fits. */
export const mixedCopy: HeroCopy = {
  themeLabel: 'Mixed Market',
  headline: ['No clear theme', 'is leading', 'the market.'],
  narrative: [
    'There is neither a broad rally nor a sell-off.',
    'Single stocks matter more than the index.',
    'The figures below say more than one headline.',
  ],
};

export const marketRegimeCopy: Record<MarketRegime, HeroCopy> = {
  ai_infrastructure: {
    themeLabel: 'AI Infrastructure',
    headline: ['AI Infrastructure', 'continues driving', 'the market.'],
    narrative: [
      'Institutions keep buying AI and data-center stocks.',
      'Quality names are breaking out.',
      'Some of the leaders are getting extended.',
    ],
  },
  semiconductors: {
    themeLabel: 'Semiconductors',
    headline: ['Semiconductors', 'are setting the pace', 'across the tape.'],
    narrative: [
      'The chip leaders are feeding the appetite for risk.',
      'The strength reaches well across the chip makers.',
      'If leadership narrows, money may rotate out.',
    ],
  },
  risk_off: {
    themeLabel: 'Risk Off',
    headline: ['Risk is coming', 'off the table', 'across the market.'],
    narrative: [
      'Defensive stocks lead while growth is sold.',
      'Underneath, breadth is weakening.',
      'Money prefers quality, cash flow and liquidity.',
    ],
  },
  volatility: {
    themeLabel: 'Volatility',
    headline: ['Volatility is', 'driving', 'the market.'],
    narrative: [
      'Intraday ranges are wide.',
      'Positions shift with every headline.',
      'Managing risk comes before picking a direction.',
    ],
  },
  energy: {
    themeLabel: 'Energy',
    headline: ['Energy is', 'pulling capital', 'into the market.'],
    narrative: [
      'Firm commodity prices are lifting energy stocks.',
      'Money is rotating toward real assets and cash flow.',
      'The large producers are in the lead.',
    ],
  },
  earnings: {
    themeLabel: 'Earnings',
    headline: ['Earnings season', 'is steering', 'the market.'],
    narrative: [
      'Single stocks matter more than the index.',
      'Results are setting the tone of each sector.',
      'Expect larger swings around the reports.',
    ],
  },
  broad_rally: {
    themeLabel: 'Broad Rally',
    headline: ['A broad rally', 'is lifting', 'the whole market.'],
    narrative: [
      'The gains reach far beyond the largest names.',
      'Most sectors are advancing.',
      'Dips are bought quickly.',
    ],
  },
  sector_rotation: {
    themeLabel: 'Sector Rotation',
    headline: ['Capital is rotating', 'between sectors', 'beneath the surface.'],
    narrative: [
      'Leadership is changing hands.',
      'Inflows and outflows run side by side.',
      'A quiet index hides sharp moves.',
    ],
  },
};
