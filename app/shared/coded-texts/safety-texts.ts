import { defineTexts } from '../define-texts';

/** Why a strategy may not trade automatically, by the id of the safety check. */
export const safetyTexts = defineTexts({
  'broker-no-context': { en: 'No live trading context', he: 'אין נתוני מסחר חיים' },
  'broker-account-unavailable': {
    en: 'IB account snapshot unavailable',
    he: 'נתוני החשבון לא זמינים',
  },
  'broker-no-buying-power': { en: 'No buying power available', he: 'אין כוח קנייה' },
  'market-no-price': { en: 'No current price', he: 'אין מחיר עדכני' },
  'market-no-bars': { en: 'No strategy bars loaded', he: 'היסטוריית המחירים לא נטענה' },
  'market-stream-inactive': {
    en: 'Realtime stream is not active',
    he: 'אין זרם מחירים בזמן אמת',
  },
  'market-other-stream-inactive': {
    en: 'No live prices of another symbol that the strategy reads',
    he: 'אין מחירים חיים לסימול נוסף שהאסטרטגיה קוראת',
  },
  'market-clock-fast': {
    en: "The computer's clock is fast",
    he: 'השעון של המחשב ממהר',
  },
  'market-data-stale-blocker': { en: 'Market data is stale', he: 'נתוני השוק ישנים' },
  'strategy-no-definition': { en: 'Strategy definition missing', he: 'חסרה הגדרה של האסטרטגיה' },
  'strategy-no-code': { en: 'No executable strategy code', he: 'לאסטרטגיה אין קוד להרצה' },
  'strategy-compile-error': { en: 'Compilation failed', he: 'הקוד של האסטרטגיה שגוי' },
  'strategy-symbol-mismatch': {
    en: 'Symbol mismatch',
    he: 'הסימול אינו אחד מאלה של האסטרטגיה',
  },
  'risk-no-stop-loss': { en: 'No stop-loss configured', he: 'לא הוגדר סטופ-לוס' },
  'risk-stop-loss-in-words': {
    en: 'No stop-loss configured, only described',
    he: 'הסטופ-לוס רק מתואר במילים, ולא הוגדר',
  },
  'risk-invalid-cash': {
    en: 'Invalid position cash',
    he: 'הסכום לפוזיציה חסר או לא תקין',
  },
  'risk-cash-exceeds-buying-power': {
    en: 'Position size exceeds buying power',
    he: 'הפוזיציה גדולה מכוח הקנייה',
  },
  'risk-max-daily-loss-required': {
    en: 'Max daily loss is required',
    he: 'צריך להגדיר הפסד יומי מרבי',
  },
  'risk-strategy-history-loading': {
    en: 'Strategy execution history is loading',
    he: 'היסטוריית הפקודות של האסטרטגיות עוד נטענת',
  },
  'risk-daily-loss-unknown': {
    en: "Today's strategy P&L is unknown",
    he: 'הרווח או ההפסד של האסטרטגיות היום לא ידוע',
  },
  'risk-max-daily-loss-hit': { en: 'Max daily loss reached', he: 'הגעתם להפסד היומי המרבי' },
  'risk-max-trades-required': {
    en: 'Max trades/day is required',
    he: 'צריך להגדיר מספר עסקאות מרבי ליום',
  },
  'risk-trades-history-loading': {
    en: 'Strategy trade count is loading',
    he: 'מספר העסקאות של היום עוד נטען',
  },
  'risk-max-trades-hit': {
    en: 'Max trades/day reached',
    he: 'הגעתם למספר העסקאות המרבי ליום',
  },
});
