import type { Language } from '../i18n';

export interface GlossaryTerm {
  id: string;
  /** The same in both languages. */
  label: string;
  /** The spellings of the term. Spaces and hyphens are interchangeable. */
  phrases: readonly string[];
  /** In plain language, for beginners. */
  definition: Readonly<Record<Language, string>>;
}

export const glossaryTerms: readonly GlossaryTerm[] = [
  {
    id: 'ema',
    label: 'EMA',
    phrases: ['EMA'],
    definition: {
      en: 'Exponential moving average — an average price in which recent bars count more. When a fast one runs above a slow one, such as 9 over 20, the short-term trend points up.',
      he: 'ממוצע נע מעריכי (Exponential moving average) — ממוצע מחירים שנותן משקל גדול יותר לנרות האחרונים. כשהמהיר נמצא מעל האיטי, למשל 9 מעל 20, המגמה לטווח קצר עולה.',
    },
  },
  {
    id: 'vwap',
    label: 'VWAP',
    phrases: ['VWAP'],
    definition: {
      en: 'Volume-weighted average price — what a share has cost on average today, counting every share traded. A price above it is a sign of strength, one below it of weakness.',
      he: 'מחיר ממוצע משוקלל לפי מחזור (Volume-weighted average price) — כמה עלתה מניה היום בממוצע, לפי כל המניות שנסחרו. מחיר מעליו הוא סימן לחוזק, ומתחתיו לחולשה.',
    },
  },
  {
    id: 'rsi',
    label: 'RSI',
    phrases: ['RSI'],
    definition: {
      en: 'Relative strength index — a gauge of momentum from 0 to 100. Around 70 a stock counts as overbought, around 30 as oversold.',
      he: 'מדד העוצמה היחסית (Relative strength index) — מד מומנטום מ-0 עד 100. סביב 70 המניה נחשבת לקנויה מדי, וסביב 30 למכורה מדי.',
    },
  },
  {
    id: 'atr',
    label: 'ATR',
    phrases: ['ATR'],
    definition: {
      en: 'Average true range — how far the price typically moves within one bar. The larger it is, the wider a stop has to be.',
      he: 'טווח אמיתי ממוצע (Average true range) — כמה המחיר זז בדרך כלל בתוך נר אחד. ככל שהוא גדול יותר, כך הסטופ צריך להיות רחב יותר.',
    },
  },
  {
    id: 'rth',
    label: 'RTH',
    phrases: ['RTH'],
    definition: {
      en: 'Regular trading hours — the main session of the US market, from 9:30 to 16:00 in New York.',
      he: 'שעות המסחר הרגילות (Regular trading hours) — המסחר המרכזי בארה״ב, מ-9:30 עד 16:00 בשעון ניו יורק.',
    },
  },
  {
    id: 'premarket',
    label: 'Pre-market',
    phrases: ['premarket', 'pre-market'],
    definition: {
      en: 'Trading before the market opens at 9:30 in New York. Few shares change hands, so prices jump more easily.',
      he: 'המסחר לפני פתיחת השוק ב-9:30 בשעון ניו יורק. נסחרות בו מעט מניות, ולכן המחירים קופצים בקלות.',
    },
  },
  {
    id: 'after-hours',
    label: 'After-hours',
    phrases: ['after-hours', 'after hours'],
    definition: {
      en: 'Trading after the market closes at 16:00 in New York. It is thin and choppy.',
      he: 'המסחר אחרי סגירת השוק ב-16:00 בשעון ניו יורק. הוא דליל וקופצני.',
    },
  },
  {
    id: 'notional',
    label: 'Notional',
    phrases: ['notional'],
    definition: {
      en: 'What a position is worth in dollars: shares times price. 100 shares at $50 are $5,000.',
      he: 'שווי הפוזיציה בדולרים: מספר המניות כפול המחיר. 100 מניות במחיר $50 שוות $5,000.',
    },
  },
  {
    id: 'opening-bar-short',
    label: 'Opening-bar short',
    phrases: ['opening-bar short', 'opening bar short'],
    definition: {
      en: 'Selling short on the first candle of the session, to gain from an early fall.',
      he: 'מכירה בחסר על הנר הראשון של יום המסחר, כדי להרוויח מירידה מוקדמת.',
    },
  },
  {
    id: 'first-candle-close',
    label: 'First-candle close',
    phrases: ['first-candle close', 'first candle close'],
    definition: {
      en: 'The price at which the first candle of the session ends. Many traders measure the rest of the day against it.',
      he: 'המחיר שבו נסגר הנר הראשון של יום המסחר. סוחרים רבים מודדים מולו את המשך היום.',
    },
  },
  {
    id: 'gap',
    label: 'Gap',
    phrases: ['gap base', 'gap up', 'gap down'],
    definition: {
      en: 'A jump between yesterday’s close and today’s open. The price from which it started, the gap base, often holds as support or resistance.',
      he: 'קפיצה בין הסגירה של אתמול לפתיחה של היום. המחיר שממנו היא התחילה, בסיס הגאפ, משמש לא פעם כתמיכה או כהתנגדות.',
    },
  },
  {
    id: 'support-resistance',
    label: 'Support / Resistance',
    phrases: ['support', 'resistance'],
    definition: {
      en: 'Prices at which buyers (support) or sellers (resistance) have stepped in again and again.',
      he: 'מחירים שבהם קונים (תמיכה) או מוכרים (התנגדות) נכנסו לשוק שוב ושוב.',
    },
  },
  {
    id: 'breakout',
    label: 'Breakout',
    phrases: ['breakout'],
    definition: {
      en: 'The price pushes through an important level, often while more shares than usual are traded.',
      he: 'המחיר פורץ רמה חשובה, לעיתים קרובות כשנסחרות יותר מניות מהרגיל.',
    },
  },
  {
    id: 'take-profit',
    label: 'Take profit',
    phrases: ['take profit', 'take-profit'],
    definition: {
      en: 'An exit set in advance that locks in a gain once the price gets there.',
      he: 'יציאה שנקבעת מראש ונועלת רווח כשהמחיר מגיע אליה.',
    },
  },
  {
    id: 'stop-loss',
    label: 'Stop loss',
    phrases: ['stop loss', 'stop-loss'],
    definition: {
      en: 'An exit set in advance that limits a loss when the price goes the wrong way.',
      he: 'יציאה שנקבעת מראש ומגבילה הפסד כשהמחיר הולך נגדכם.',
    },
  },
  {
    id: 'bracket',
    label: 'Bracket order',
    phrases: ['bracket order', 'bracket'],
    definition: {
      en: 'An entry that comes with both exits: a take profit above and a stop loss below. When one is filled, the other is cancelled.',
      he: 'פקודת כניסה שמגיעה עם שתי היציאות: טייק-פרופיט וסטופ-לוס. כשאחת מתבצעת, השנייה מתבטלת.',
    },
  },
  {
    id: 'slippage',
    label: 'Slippage',
    phrases: ['slippage'],
    definition: {
      en: 'The difference between the price that you expected and the one at which the order was filled.',
      he: 'ההפרש בין המחיר שציפיתם לו לבין המחיר שבו הפקודה התבצעה.',
    },
  },
  {
    id: 'buying-power',
    label: 'Buying power',
    phrases: ['buying power'],
    definition: {
      en: 'What you can buy for right now, with what the broker lends you.',
      he: 'הסכום שבו אפשר לקנות עכשיו, כולל האשראי מהברוקר.',
    },
  },
  {
    id: 'net-liquidation',
    label: 'Net liquidation',
    phrases: ['net liquidation', 'net liq'],
    definition: {
      en: 'What the account would be worth if every position were closed now.',
      he: 'כמה החשבון היה שווה אילו כל הפוזיציות נסגרו עכשיו.',
    },
  },
];
