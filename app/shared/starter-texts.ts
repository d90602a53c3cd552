import { defineTexts } from './define-texts';

/** The ready-made strategies. They are saved in English, and the page shows them in the user's language. */
export const starterTexts = defineTexts({
  'strategyLab.starters.orb.name': { en: 'Opening Range Breakout', he: 'פריצת טווח הפתיחה' },
  'strategyLab.starters.orb.description': {
    en: 'Waits out the first 15 minutes after the open, then buys the first close above that opening range high. Stop under the range low, target twice the risk, and it flattens by the session end.',
    he: 'מחכה 15 דקות אחרי הפתיחה, ואז קונה בסגירה הראשונה מעל הגבוה שלהן. הסטופ מתחת לנמוך שלהן, היעד הוא פי שניים מהסיכון, והפוזיציה נסגרת עד סוף שעות המסחר.',
  },
  'strategyLab.starters.vwapReclaim.name': { en: 'VWAP Reclaim', he: 'חזרה מעל VWAP' },
  'strategyLab.starters.vwapReclaim.description': {
    en: 'Goes long when price reclaims the session VWAP on a green bar. Stop just under the entry bar low, target twice the risk, and it exits early if price loses VWAP again.',
    he: 'נכנסת ללונג כשהמחיר חוזר מעל ה-VWAP היומי בנר ירוק. הסטופ קצת מתחת לנמוך של נר הכניסה, היעד הוא פי שניים מהסיכון, והיא יוצאת מוקדם אם ה-VWAP נשבר שוב.',
  },
  'strategyLab.starters.rsiDip.name': { en: 'RSI Dip Recovery', he: 'התאוששות RSI' },
  'strategyLab.starters.rsiDip.description': {
    en: 'Buys the recovery out of an oversold dip: enters when RSI crosses back up through 30, protects with a 1.5% stop, and exits once RSI recovers to neutral.',
    he: 'קונה את ההתאוששות ממכירת יתר: נכנסת כש-RSI חוזר וחוצה את 30 כלפי מעלה, מגינה בסטופ של 1.5%, ויוצאת כש-RSI חוזר לנייטרלי.',
  },
  // The one that an empty lab gets from the server.
  'strategyLab.starters.example.name': { en: 'VWAP reclaim (demo)', he: 'חזרה מעל VWAP (דוגמה)' },
  'strategyLab.starters.example.description': {
    en: 'Starter example written by the lab — long when price reclaims session VWAP on a green bar.',
    he: 'דוגמה להתחלה מהמעבדה — לונג כשהמחיר חוזר מעל ה-VWAP היומי בנר ירוק.',
  },
});
