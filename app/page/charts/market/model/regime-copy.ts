/*
 * Holds the hero texts of the market page in English and Hebrew: one record per regime, and
 * records for a market that is loading, has no rows or fits no regime. The records are constants
 * without logic; a sentence that depends on the figures names its test by a key of the conditions
 * in narrative. writeCopy takes one chosen record with the market's figures and climate, runs the
 * named tests, and returns the English part in the shape that MarketHero expects. Choosing the
 * record is left to the caller.
 */
import type { MarketData, MarketHero, MarketRegime } from '../types';
import { conditions } from './narrative';
import type { MarketClimate } from './overview-regime';

/** A sentence is left out when the page's figures deny its condition. */
interface HeroCopy {
  themeLabel: string;
  /**
   * Fragments that read as one sentence in order. Their number varies: noDataCopy has two, the
   * other records three, so code that shows them cannot count on a third.
   */
  headline: string[];
  /**
   * The same headline in Hebrew. writeCopy does not return it, and the types do not tie it to the
   * English one, so a change to either has to be carried over by hand.
   */
  hebrewHeadline: string[];
  /**
   * Each entry pairs a sentence with its translation. The optional third element is typed as a key
   * of conditions, so renaming or removing a condition there breaks compilation here instead of
   * silently showing or hiding a sentence. Without it the sentence is kept whatever the figures
   * say.
   */
  narrative: [english: string, hebrew: string, condition?: keyof typeof conditions][];
}

/**
 * Neither sentence has a condition, so the text stays complete while there are no figures to test.
 */
export const loadingCopy: HeroCopy = {
  themeLabel: 'Market Intelligence',
  headline: ['Market Intelligence', 'is loading', 'live scanner data.'],
  hebrewHeadline: ['מודיעין השוק', 'טוען עכשיו', 'נתוני סורק חיים.'],
  narrative: [
    [
      'Live opportunities will appear as soon as the scanner returns valid rows.',
      'ההזדמנויות יופיעו ברגע שהסורק יחזיר תוצאות תקינות.',
    ],
    [
      'ETF Capital Flow, AI Watch, and breadth stay neutral until real market data lands.',
      'זרימת ההון, מעקב ה-AI ורוחב השוק יישארו ניטרליים עד שיגיעו נתוני שוק אמיתיים.',
    ],
  ],
};

/**
 * Unconditional like loadingCopy, because an empty scan gives the conditions nothing to judge.
 */
export const noDataCopy: HeroCopy = {
  themeLabel: 'No Market Data',
  headline: ['No market data', 'from the last scan.'],
  hebrewHeadline: ['אין נתוני שוק', 'מהסריקה האחרונה.'],
  narrative: [
    [
      "Open the scanner to scan again, or to widen the scan's criteria.",
      'פתחו את הסורק כדי לסרוק שוב או להרחיב את קריטריוני הסריקה.',
    ],
  ],
};

/** For a market in which no regime fits. */
export const mixedCopy: HeroCopy = {
  themeLabel: 'Mixed Market',
  headline: ['No clear theme', 'is leading', 'the market.'],
  hebrewHeadline: ['אין נושא ברור', 'שמוביל', 'את השוק.'],
  narrative: [
    [
      'There is neither a broad rally nor a sell-off.',
      'אין ראלי רחב ואין גל מכירות.',
      'breadthIsEven',
    ],
    ['Single stocks matter more than the index.', 'מניות בודדות חשובות יותר מהמדד.', 'indexIsCalm'],
    ['The figures below say more than one headline.', 'הנתונים שלמטה אומרים יותר מכותרת אחת.'],
  ],
};

/**
 * The Record type demands an entry for each regime, so a new MarketRegime does not compile until
 * it has copy. Each entry keeps at least one sentence without a condition, and so the narrative
 * cannot come out empty: if both conditions of risk_off fail, its third sentence still stands.
 * Keep this when editing. The first sentence of earnings also appears in mixedCopy with the same
 * condition, so reword both together.
 */
export const marketRegimeCopy: Record<MarketRegime, HeroCopy> = {
  ai_infrastructure: {
    themeLabel: 'AI Infrastructure',
    headline: ['AI Infrastructure', 'continues driving', 'the market.'],
    hebrewHeadline: ['תשתיות AI', 'ממשיכות להוביל', 'את השוק.'],
    narrative: [
      [
        'Institutions keep buying AI and data-center stocks.',
        'המוסדיים ממשיכים לקנות מניות AI ומרכזי נתונים.',
      ],
      ['Quality names are breaking out.', 'מניות איכותיות פורצות.'],
      ['Some of the leaders are getting extended.', 'חלק מהמובילות כבר מתוחות.'],
    ],
  },
  semiconductors: {
    themeLabel: 'Semiconductors',
    headline: ['Semiconductors', 'are setting the pace', 'across the tape.'],
    hebrewHeadline: ['שבבים', 'קובעים את הקצב', 'לאורך המסחר.'],
    narrative: [
      [
        'The chip leaders are feeding the appetite for risk.',
        'מובילות השבבים מזינות את התיאבון לסיכון.',
      ],
      ['The strength reaches well across the chip makers.', 'העוצמה ניכרת אצל יצרניות רבות.'],
      ['If leadership narrows, money may rotate out.', 'אם ההובלה תצטמצם, הכסף עלול לעבור הלאה.'],
    ],
  },
  risk_off: {
    themeLabel: 'Risk Off',
    headline: ['Risk is coming', 'off the table', 'across the market.'],
    hebrewHeadline: ['הסיכון יורד', 'מהשולחן', 'ברחבי השוק.'],
    narrative: [
      [
        'Defensive stocks lead while growth is sold.',
        'המניות הדפנסיביות מובילות, ומניות הצמיחה נמכרות.',
        'defensivesLead',
      ],
      ['Underneath, breadth is weakening.', 'מתחת לפני השטח רוחב השוק נחלש.', 'breadthWeakens'],
      ['Money prefers quality, cash flow and liquidity.', 'הכסף מעדיף איכות, תזרים ונזילות.'],
    ],
  },
  volatility: {
    themeLabel: 'Volatility',
    headline: ['Volatility is', 'driving', 'the market.'],
    hebrewHeadline: ['תנודתיות', 'מניעה', 'את השוק.'],
    narrative: [
      ['Intraday ranges are wide.', 'הטווחים התוך-יומיים רחבים.', 'rangesAreWide'],
      ['Positions shift with every headline.', 'הפוזיציות משתנות עם כל כותרת.'],
      ['Managing risk comes before picking a direction.', 'ניהול הסיכון קודם לבחירת הכיוון.'],
    ],
  },
  energy: {
    themeLabel: 'Energy',
    headline: ['Energy is', 'pulling capital', 'into the market.'],
    hebrewHeadline: ['אנרגיה', 'מושכת הון', 'אל תוך השוק.'],
    narrative: [
      [
        'Firm commodity prices are lifting energy stocks.',
        'מחירי סחורות חזקים מרימים את מניות האנרגיה.',
        'oilIsFirm',
      ],
      ['Money is rotating toward real assets and cash flow.', 'הכסף עובר לנכסים ריאליים ולתזרים.'],
      ['The large producers are in the lead.', 'היצרניות הגדולות מובילות.'],
    ],
  },
  earnings: {
    themeLabel: 'Earnings',
    headline: ['Earnings season', 'is steering', 'the market.'],
    hebrewHeadline: ['עונת הדוחות', 'מכתיבה', 'את כיוון השוק.'],
    narrative: [
      [
        'Single stocks matter more than the index.',
        'מניות בודדות חשובות יותר מהמדד.',
        'indexIsCalm',
      ],
      ['Results are setting the tone of each sector.', 'התוצאות קובעות את הטון בכל סקטור.'],
      ['Expect larger swings around the reports.', 'סביב הדוחות צפויות תנודות חדות.'],
    ],
  },
  broad_rally: {
    themeLabel: 'Broad Rally',
    headline: ['A broad rally', 'is lifting', 'the whole market.'],
    hebrewHeadline: ['ראלי רחב', 'מרים', 'את רוב השוק.'],
    narrative: [
      ['The gains reach far beyond the largest names.', 'העליות מגיעות הרבה מעבר למניות הגדולות.'],
      ['Most sectors are advancing.', 'רוב הסקטורים עולים.'],
      ['Dips are bought quickly.', 'כל ירידה נקנית במהירות.', 'dipsAreBought'],
    ],
  },
  sector_rotation: {
    themeLabel: 'Sector Rotation',
    headline: ['Capital is rotating', 'between sectors', 'beneath the surface.'],
    hebrewHeadline: ['ההון מסתובב', 'בין סקטורים', 'מתחת לפני השטח.'],
    narrative: [
      ['Leadership is changing hands.', 'ההובלה מחליפה ידיים.'],
      ['Inflows and outflows run side by side.', 'כסף נכנס וכסף יוצא זה לצד זה.', 'flowsDiffer'],
      ['A quiet index hides sharp moves.', 'מדד שקט מסתיר תנועות חדות.', 'indexIsQuiet'],
    ],
  },
};

/** The English texts, without the sentences that the page's figures deny. */
export function writeCopy(
  { themeLabel, headline, narrative }: HeroCopy,
  market: MarketData,
  climate: MarketClimate | null,
): Pick<MarketHero, 'themeLabel' | 'headline' | 'narrative'> {
  // The check for a missing condition comes first, as there would be no function to call. The
  // climate may be null and is handed on as it is, so each condition has to cope with that itself.
  // Order is kept: for volatility with narrow ranges, the second and third sentences remain and
  // move up.
  const sentences = narrative.filter(
    ([, , condition]) => !condition || conditions[condition](market, climate),
  );
  // Drops the Hebrew text and the condition key from each tuple. The narrative is a new array, but
  // the headline is the very array of the shared constant, so a caller that changed it in place
  // would alter the copy for later calls.
  return { themeLabel, headline, narrative: sentences.map(([english]) => english) };
}
