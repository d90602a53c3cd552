import { defineTexts } from '../../../../shared/define-texts';

export const watchlistTexts = defineTexts({
  'watchlist.addComparisonSymbol': { en: 'Add comparison symbol', he: 'הוספת סימול להשוואה' },
  'watchlist.addSymbol': { en: 'Add symbol', he: 'הוספת סימול' },
  'watchlist.addSymbolPlaceholder': { en: 'Add symbol...', he: 'הוספת סימול…' },
  'watchlist.alreadyListed': {
    en: 'Symbol already in watchlist',
    he: 'הסימול כבר ברשימת המעקב',
  },
  'watchlist.unsupportedSymbol': {
    en: '{{symbol}}: only stocks, funds and pairs such as BTC-USD',
    he: '{{symbol}}: רק מניות, קרנות וצמדים כמו BTC-USD',
  },
  'watchlist.brokerConnectionError': { en: 'Broker connection error', he: 'שגיאה בחיבור לברוקר' },
  'watchlist.brokerConnectionHint': {
    en: 'Positions and orders may be out of date.',
    he: 'ייתכן שהפוזיציות והפקודות לא מעודכנות.',
  },
  'watchlist.changeComparisonLineColor': {
    en: 'Change comparison line color',
    he: 'שינוי צבע קו ההשוואה',
  },
  'watchlist.changeLineColor': { en: 'Change line color', he: 'שינוי צבע הקו' },
  'watchlist.comparePlaceholder': { en: 'Compare', he: 'השוואה' },
  'watchlist.compareWithAnother': {
    en: 'Choose a different symbol to compare.',
    he: 'בחרו סימול אחר להשוואה.',
  },
  'watchlist.downloadingUpdate': { en: 'Downloading update', he: 'מוריד עדכון' },
  'watchlist.drawing.tools': { en: 'Drawing tools', he: 'כלי ציור' },
  'watchlist.drawing.pointer': { en: 'Pointer', he: 'סמן' },
  'watchlist.drawing.horizontal': { en: 'Horizontal level', he: 'קו אופקי' },
  'watchlist.drawing.trendline': { en: 'Trendline', he: 'קו מגמה' },
  'watchlist.drawing.trendlineEnd': {
    en: 'Trendline: click endpoint',
    he: 'קו מגמה: לחצו על נקודת הסיום',
  },
  'watchlist.drawing.note': { en: 'Note', he: 'הערה' },
  'watchlist.drawing.clear': { en: 'Clear drawings', he: 'מחיקת הציורים' },
  'watchlist.emptyDescription': {
    en: 'Add symbols above to start tracking',
    he: 'הוסיפו סימולים למעלה כדי להתחיל לעקוב',
  },
  'watchlist.emptyTitle': { en: 'No symbols in watchlist', he: 'רשימת המעקב ריקה' },
  'watchlist.pricesStandStill': {
    en: 'Prices stand still: {{symbols}}',
    he: 'המחירים לא מתעדכנים: {{symbols}}',
  },
  'watchlist.removeComparison': {
    en: 'Remove {{symbol}} comparison',
    he: 'הסרת ההשוואה ל-{{symbol}}',
  },
  'watchlist.removeSymbol': { en: 'Remove {{symbol}}', he: 'הסרת {{symbol}}' },
  'watchlist.lastMove': { en: 'Last price move', he: 'תזוזת המחיר האחרונה' },

  'watchlist.chartType.candle': { en: 'Candle', he: 'נרות' },
  'watchlist.chartType.line': { en: 'Line', he: 'קו' },
  'watchlist.chartType.mountain': { en: 'Mountain', he: 'שטח' },

  'watchlist.portfolio.importPortfolio': { en: 'Import Portfolio', he: 'ייבוא תיק' },

  'watchlist.tabs.portfolio': { en: 'Portfolio', he: 'תיק' },
  'watchlist.tabs.watchList': { en: 'Watch List', he: 'רשימת מעקב' },

  'watchlist.ibGateway.restart': { en: 'Restart IB Gateway', he: 'אתחול IB Gateway' },
  'watchlist.ibGateway.restarting': { en: 'Restarting...', he: 'מאתחל…' },
  'watchlist.ibGateway.successRestart': {
    en: 'IB Gateway restart requested. Sign in again if IBKR asks.',
    he: 'IB Gateway מאותחל. אם IBKR מבקש, התחברו שוב.',
  },
  'watchlist.ibGateway.restartFailed': {
    en: 'Could not restart IB Gateway.',
    he: 'אתחול IB Gateway נכשל.',
  },

  'watchlist.chart.empty': {
    en: 'Click on a symbol in the watchlist to view its live chart',
    he: 'לחצו על סימול ברשימת המעקב כדי לראות את הגרף החי שלו',
  },
  'watchlist.chart.loading': { en: 'Loading chart...', he: 'טוען גרף…' },
  'watchlist.chart.loadingComparison': { en: 'Loading {{symbol}}...', he: 'טוען את {{symbol}}…' },
  'watchlist.chart.waitingLiveData': {
    en: 'Waiting for live data for {{symbol}}...',
    he: 'ממתין לנתונים חיים של {{symbol}}…',
  },
  'watchlist.chart.checkSymbol': {
    en: 'If none comes, check how the symbol is written.',
    he: 'אם לא מגיעים נתונים, בדקו שהסימול כתוב נכון.',
  },
  'watchlist.chart.notTradedYet': {
    en: "It hasn't traded yet today.",
    he: 'עוד לא היו בו עסקאות היום.',
  },
  'watchlist.chart.unsupported': {
    en: "{{symbol}} trades outside New York's hours",
    he: '{{symbol}} נסחר מחוץ לשעות המסחר של ניו יורק',
  },
  'watchlist.chart.usMarketOnly': {
    en: 'Only symbols of the US market have charts here.',
    he: 'גרפים זמינים כאן רק לסימולים של השוק האמריקאי.',
  },
  'watchlist.chart.loadFailed': {
    en: "The price history of {{symbol}} can't be loaded",
    he: 'לא ניתן לטעון את היסטוריית המחירים של {{symbol}}',
  },
  'watchlist.chart.triesAgain': {
    en: 'Nimbrel tries again every few seconds.',
    he: 'Nimbrel ינסה שוב כל כמה שניות.',
  },
  'watchlist.chart.aiLevels': { en: 'AI levels', he: 'רמות AI' },
  'watchlist.chart.removeAiLevels': { en: 'Remove AI plotted levels', he: 'הסרת רמות ה-AI מהגרף' },

  'watchlist.chart.dragOrder': { en: 'Drag to update...', he: 'גררו לעדכון…' },
  'watchlist.chart.note': { en: 'Note', he: 'הערה' },
  'watchlist.chart.addNote': { en: 'Add note', he: 'הוספת הערה' },
  'watchlist.chart.closeNote': { en: 'Close without a note', he: 'סגירה בלי הערה' },

  'watchlist.getStartedVideo.title': 'Nimbrel Get Started',
  'watchlist.getStartedVideo.close': { en: 'Close get started video', he: 'סגירת סרטון ההיכרות' },
  'watchlist.getStartedVideo.done': { en: 'Done', he: 'סיימתי' },
  'watchlist.getStartedVideo.promptBody': {
    en: 'Take a quick tour when you are ready.',
    he: 'כשתרצו, סיור קצר מחכה לכם.',
  },
  'watchlist.getStartedVideo.open': { en: 'Watch video', he: 'צפייה בסרטון' },
  'watchlist.getStartedVideo.dismissPrompt': {
    en: 'Dismiss get started prompt',
    he: 'הסתרת ההצעה לסיור',
  },

  'watchlist.rail.copilot': 'AI Copilot',
  'watchlist.rail.snapshot': { en: 'Snapshot', he: 'תמונת מצב' },
  'watchlist.rail.orders': { en: 'Orders', he: 'פקודות' },
  'watchlist.rail.collapse': { en: 'Collapse panel', he: 'צמצום הלוח' },
  'watchlist.rail.expand': { en: 'Expand panel', he: 'הרחבת הלוח' },
});
