import { defineTexts } from '../../../../shared/define-texts';

export const watchlistSnapshotTexts = defineTexts({
  'watchlistSnapshot.loading': { en: 'Loading...', he: 'טוען…' },
  'watchlistSnapshot.marketSnapshot': { en: 'Market Snapshot', he: 'תמונת שוק' },
  'watchlistSnapshot.retry': { en: 'Retry', he: 'נסו שוב' },
  'watchlistSnapshot.dayRange': { en: 'Day Range', he: 'טווח יומי' },
  'watchlistSnapshot.week52Range': { en: '52 Week Range', he: 'טווח 52 שבועות' },
  'watchlistSnapshot.volume': { en: 'Volume', he: 'נפח' },
  'watchlistSnapshot.vsAverageVolume': { en: 'vs Avg {{value}}', he: 'מול ממוצע {{value}}' },
  'watchlistSnapshot.open': { en: 'Open', he: 'פתיחה' },
  'watchlistSnapshot.previousClose': { en: 'Previous Close', he: 'סגירה קודמת' },
  'watchlistSnapshot.beta': { en: 'Beta', he: 'בטא' },
  'watchlistSnapshot.aiView': { en: 'AI View', he: 'מבט AI' },
  'watchlistSnapshot.showingCachedAnalysis': {
    en: 'Showing cached analysis (still fresh)',
    he: 'מוצג ניתוח שמור (עדיין עדכני)',
  },
  'watchlistSnapshot.runAiAnalysis': { en: 'Run AI analysis', he: 'הרצת ניתוח AI' },
  'watchlistSnapshot.analyzing': { en: 'Analyzing', he: 'מנתח' },
  'watchlistSnapshot.refresh': { en: 'Refresh', he: 'רענון' },
  'watchlistSnapshot.analyze': { en: 'Analyze', he: 'ניתוח' },
  'watchlistSnapshot.forceNewAiAnalysis': {
    en: 'Force a new AI analysis, ignoring the cache',
    he: 'ניתוח AI חדש במקום השמור',
  },
  'watchlistSnapshot.force': { en: 'Force', he: 'מחדש' },
  'watchlistSnapshot.bias': { en: 'Bias', he: 'כיוון' },
  'watchlistSnapshot.momentum': { en: 'Momentum', he: 'מומנטום' },
  'watchlistSnapshot.trend': { en: 'Trend', he: 'מגמה' },
  'watchlistSnapshot.risk': { en: 'Risk', he: 'סיכון' },
  'watchlistSnapshot.viewFullFundamentals': {
    en: 'View Full Fundamentals',
    he: 'לכל הנתונים הפונדמנטליים',
  },

  'watchlistSnapshot.summary.local': {
    en: '{{trend}} with {{momentum}} momentum and {{risk}} risk.',
    he: '{{trend}}, מומנטום {{momentum}} וסיכון {{risk}}.',
  },
  'watchlistSnapshot.summary.empty': {
    en: 'Open the AI view to generate a live read on this symbol.',
    he: 'פתחו את מבט ה-AI כדי לקבל קריאה חיה של הסימול.',
  },

  'watchlistSnapshot.error.loadSnapshot': {
    en: 'Could not load the market snapshot.',
    he: 'לא הצלחנו לטעון את תמונת השוק.',
  },
  'watchlistSnapshot.error.liveDataLoading': {
    en: 'Live data is still loading - try again in a moment.',
    he: 'הנתונים החיים עדיין נטענים - נסו שוב עוד רגע.',
  },
  'watchlistSnapshot.error.aiNoResult': {
    en: 'AI analysis returned no result.',
    he: 'ניתוח ה-AI לא החזיר תוצאה.',
  },
  'watchlistSnapshot.error.refreshAi': {
    en: 'Failed to refresh AI view.',
    he: 'לא הצלחנו לרענן את מבט ה-AI.',
  },

  'watchlistSnapshot.cache.justNow': { en: 'just now', he: 'ממש עכשיו' },
  'watchlistSnapshot.cache.minutesAgo': { en: '{{count}}m ago', he: 'לפני {{count}} דק׳' },
  'watchlistSnapshot.cache.minutesAgoStale': {
    en: '{{count}}m ago · stale',
    he: 'לפני {{count}} דק׳ · ישן',
  },

  'watchlistSnapshot.aiLabel.aboveVwap': { en: 'Above VWAP', he: 'מעל VWAP' },
  'watchlistSnapshot.aiLabel.bearish': { en: 'Bearish', he: 'דובי' },
  'watchlistSnapshot.aiLabel.belowVwap': { en: 'Below VWAP', he: 'מתחת ל-VWAP' },
  'watchlistSnapshot.aiLabel.building': { en: 'Building', he: 'מתגבר' },
  'watchlistSnapshot.aiLabel.bullish': { en: 'Bullish', he: 'שורי' },
  'watchlistSnapshot.aiLabel.downtrend': { en: 'Downtrend', he: 'מגמת ירידה' },
  'watchlistSnapshot.aiLabel.fading': { en: 'Fading', he: 'דועך' },
  'watchlistSnapshot.aiLabel.high': { en: 'High', he: 'גבוה' },
  'watchlistSnapshot.aiLabel.leanBearish': { en: 'Lean Bearish', he: 'נוטה לדובי' },
  'watchlistSnapshot.aiLabel.leanBullish': { en: 'Lean Bullish', he: 'נוטה לשורי' },
  'watchlistSnapshot.aiLabel.low': { en: 'Low', he: 'נמוך' },
  'watchlistSnapshot.aiLabel.medium': { en: 'Medium', he: 'בינוני' },
  'watchlistSnapshot.aiLabel.neutral': { en: 'Neutral', he: 'נייטרלי' },
  'watchlistSnapshot.aiLabel.sideways': { en: 'Sideways', he: 'דשדוש' },
  'watchlistSnapshot.aiLabel.strong': { en: 'Strong', he: 'חזק' },
  'watchlistSnapshot.aiLabel.strongDowntrend': { en: 'Strong Downtrend', he: 'מגמת ירידה חזקה' },
  'watchlistSnapshot.aiLabel.strongUptrend': { en: 'Strong Uptrend', he: 'מגמת עלייה חזקה' },
  'watchlistSnapshot.aiLabel.uptrend': { en: 'Uptrend', he: 'מגמת עלייה' },
  'watchlistSnapshot.aiLabel.weak': { en: 'Weak', he: 'חלש' },
});
