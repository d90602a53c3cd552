import { defineTexts } from '../../../../shared/define-texts';

export const stockAnalysisTexts = defineTexts({
  'stockAnalysis.meta.brief': { en: 'AI-native trading brief', he: 'ניתוח מסחר של AI' },
  'stockAnalysis.meta.cached': { en: 'Cached', he: 'שמור' },

  'stockAnalysis.error.contextUnavailable': {
    en: 'Watchlist context is not available yet. Try again in a moment.',
    he: 'נתוני רשימת המעקב עוד לא זמינים. נסו שוב עוד רגע.',
  },
  'stockAnalysis.error.noStructuredResult': {
    en: 'Analysis ended without a structured result.',
    he: 'הניתוח הסתיים בלי תוצאה שאפשר להציג.',
  },
  'stockAnalysis.error.runFailed': { en: 'Failed to run stock analysis.', he: 'ניתוח המניה נכשל.' },

  'stockAnalysis.cache.staleFallback': {
    en: 'Showing last saved brief. Refresh failed.',
    he: 'הרענון נכשל. מוצג הניתוח האחרון שנשמר.',
  },

  'stockAnalysis.status.readingContext': {
    en: 'Reading current chart, indicators, and context...',
    he: 'קורא את הגרף, האינדיקטורים וההקשר…',
  },
  'stockAnalysis.status.analyzingContext': {
    en: 'Analyzing current chart context...',
    he: 'מנתח את הגרף וההקשר…',
  },
  'stockAnalysis.status.synthesizing': { en: 'Synthesizing the tape...', he: 'מסכם את התמונה…' },

  'stockAnalysis.dialog.ariaWithSymbol': {
    en: '{{symbol}} AI analysis',
    he: 'ניתוח AI של {{symbol}}',
  },

  'stockAnalysis.refresh.title': { en: 'Re-run with live context', he: 'הרצה מחדש עם נתונים חיים' },
  'stockAnalysis.refresh.analyzing': { en: 'Analyzing', he: 'מנתח' },
  'stockAnalysis.refresh.refresh': { en: 'Refresh analysis', he: 'רענון הניתוח' },

  'stockAnalysis.close': { en: 'Close analysis', he: 'סגירת הניתוח' },
  'stockAnalysis.retry': { en: 'Try again', he: 'נסו שוב' },

  'stockAnalysis.launch.title': {
    en: 'Run an AI analysis of the current chart and context',
    he: 'ניתוח AI של הגרף וההקשר הנוכחיים',
  },
  'stockAnalysis.launch.starting': { en: 'Starting stock analysis...', he: 'מתחיל ניתוח…' },
  'stockAnalysis.launch.retry': { en: 'Retry analyze', he: 'ניתוח מחדש' },

  'stockAnalysis.confidence.bias': { en: 'Bias', he: 'כיוון' },
  'stockAnalysis.confidence.waitText': {
    en: 'No high-quality setup right now - wait for confirmation.',
    he: 'אין כרגע סטאפ איכותי - מחכים לאישור.',
  },
  'stockAnalysis.confidence.setup': { en: '{{timeFrame}} setup.', he: 'סטאפ {{timeFrame}}.' },

  'stockAnalysis.levels.plotted': { en: 'Plotted', he: 'סומן' },
  'stockAnalysis.levels.plot': { en: 'Plot on chart', he: 'סימון בגרף' },
  'stockAnalysis.levels.empty': {
    en: 'No discrete levels in the supplied window.',
    he: 'אין רמות ברורות בטווח הזה.',
  },

  'stockAnalysis.strength.strong': { en: 'Strong', he: 'חזקה' },
  'stockAnalysis.strength.medium': { en: 'Medium', he: 'בינונית' },
  'stockAnalysis.strength.weak': { en: 'Weak', he: 'חלשה' },

  'stockAnalysis.confidenceLabel.low': { en: 'Low', he: 'נמוך' },
  'stockAnalysis.confidenceLabel.medium': { en: 'Medium', he: 'בינוני' },
  'stockAnalysis.confidenceLabel.high': { en: 'High', he: 'גבוה' },

  'stockAnalysis.side.long': { en: 'Long', he: 'לונג' },
  'stockAnalysis.side.short': { en: 'Short', he: 'שורט' },
  'stockAnalysis.side.wait': { en: 'Wait', he: 'להמתין' },

  'stockAnalysis.timeframe.scalp': { en: 'Scalp', he: 'סקאלפ' },
  'stockAnalysis.timeframe.intraday': { en: 'Intraday', he: 'תוך-יומי' },
  'stockAnalysis.timeframe.swing': { en: 'Swing', he: 'סווינג' },

  'stockAnalysis.marketContext.empty': '-',

  'stockAnalysis.section.momentum': { en: 'Momentum', he: 'מומנטום' },
  'stockAnalysis.section.risk': { en: 'Risk', he: 'סיכון' },
  'stockAnalysis.section.confidence': { en: 'Confidence', he: 'ביטחון' },
  'stockAnalysis.section.keyLevels': { en: 'Key Levels', he: 'רמות מפתח' },
  'stockAnalysis.section.tradeIdea': { en: 'Trade Idea', he: 'רעיון לעסקה' },
  'stockAnalysis.closesFirst': {
    en: 'Trade Idea: closes your position first',
    he: 'רעיון לעסקה: קודם סוגרים את הפוזיציה',
  },
  'stockAnalysis.section.marketContext': { en: 'Market Context', he: 'הקשר השוק' },
  'stockAnalysis.section.followUps': { en: 'Follow-up questions', he: 'שאלות המשך' },
  'stockAnalysis.section.nextActions': { en: 'Next actions', he: 'הצעדים הבאים' },

  'stockAnalysis.scale.bearish': { en: 'Bearish', he: 'דובי' },
  'stockAnalysis.scale.bullish': { en: 'Bullish', he: 'שורי' },
  'stockAnalysis.scale.low': { en: 'Low', he: 'נמוך' },
  'stockAnalysis.scale.high': { en: 'High', he: 'גבוה' },

  'stockAnalysis.session.premarket': { en: 'premarket', he: 'פרי-מרקט' },
  'stockAnalysis.session.open': { en: 'open', he: 'פתיחה' },
  'stockAnalysis.session.intraday': { en: 'intraday', he: 'תוך-יומי' },
  'stockAnalysis.levelKind.support': { en: 'Support', he: 'תמיכה' },
  'stockAnalysis.levelKind.resistance': { en: 'Resistance', he: 'התנגדות' },
  'stockAnalysis.levelKind.pivot': { en: 'Pivot', he: 'פיבוט' },
  'stockAnalysis.levelKind.vwap': 'VWAP',
  'stockAnalysis.levelKind.prevClose': { en: 'Prev Close', he: 'סגירה קודמת' },
  'stockAnalysis.levelKind.premarketHigh': { en: 'PM High', he: 'גבוה פרי-מרקט' },
  'stockAnalysis.levelKind.premarketLow': { en: 'PM Low', he: 'נמוך פרי-מרקט' },
  'stockAnalysis.levelKind.sessionHigh': { en: 'Sess High', he: 'גבוה יומי' },
  'stockAnalysis.levelKind.sessionLow': { en: 'Sess Low', he: 'נמוך יומי' },
  'stockAnalysis.levelKind.target': { en: 'Target', he: 'יעד' },
  'stockAnalysis.levelKind.stop': { en: 'Stop', he: 'סטופ' },
  'stockAnalysis.levelKind.entry': { en: 'Entry', he: 'כניסה' },

  'stockAnalysis.bias.reading': { en: 'Reading', he: 'בבדיקה' },
  'stockAnalysis.bias.long': { en: 'Long', he: 'לונג' },
  'stockAnalysis.bias.short': { en: 'Short', he: 'שורט' },
  'stockAnalysis.bias.neutral': { en: 'Neutral', he: 'נייטרלי' },
  'stockAnalysis.bias.wait': { en: 'Wait', he: 'להמתין' },

  'stockAnalysis.trade.wait': { en: 'Wait', he: 'להמתין' },
  'stockAnalysis.trade.noActionable': {
    en: 'No actionable setup - wait for a clean trigger.',
    he: 'אין סטאפ לפעולה - מחכים לטריגר נקי.',
  },
  'stockAnalysis.trade.entry': { en: 'Entry', he: 'כניסה' },
  'stockAnalysis.trade.stop': { en: 'Stop', he: 'סטופ' },
  'stockAnalysis.trade.target': { en: 'Target', he: 'יעד' },
  'stockAnalysis.trade.rr': 'R/R',
  'stockAnalysis.trade.trigger': { en: 'Trigger', he: 'טריגר' },
  'stockAnalysis.trade.invalidation': { en: 'Invalidation', he: 'נקודת ביטול' },

  'stockAnalysis.actions.prepareTrade': { en: 'Prepare Trade', he: 'הכנת עסקה' },
  'stockAnalysis.actions.buildStrategy': { en: 'Build Strategy', he: 'בניית אסטרטגיה' },
  'stockAnalysis.actions.addAlert': { en: 'Add Alert', he: 'הוספת התראה' },
  'stockAnalysis.actions.explainFurther': { en: 'Explain Further', he: 'הסבר נוסף' },
  'stockAnalysis.actions.addToWatchlist': { en: 'Add To Watchlist', he: 'הוספה למעקב' },

  // These go to the copilot as the user's own message.
  'stockAnalysis.copilot.followUpWithSymbol': {
    en: 'On {{symbol}}: {{prompt}}',
    he: 'לגבי {{symbol}}: {{prompt}}',
  },
  'stockAnalysis.copilot.defaultAlertTrigger': {
    en: 'Price action confirms the setup',
    he: 'תנועת המחיר מאשרת את הסטאפ',
  },
  'stockAnalysis.copilot.alertPrompt': {
    en: 'Set an alert for {{symbol}}: {{trigger}}. Entry {{entry}}, stop {{stop}}, target {{target}}.',
    he: 'הגדרת התראה על {{symbol}}: {{trigger}}. כניסה {{entry}}, סטופ {{stop}}, יעד {{target}}.',
  },
  'stockAnalysis.copilot.momentumFallback': { en: 'the current setup', he: 'הסטאפ הנוכחי' },
  'stockAnalysis.copilot.explainPrompt': {
    en: 'Explain the analysis you just produced for {{symbol}}: bias {{bias}}, headline "{{headline}}". Dig deeper into why momentum looks like {{momentum}} and what could invalidate the trade idea.',
    he: 'אשמח להסבר על הניתוח האחרון של {{symbol}}: כיוון {{bias}}, כותרת "{{headline}}". למה המומנטום נראה כמו {{momentum}}, ומה יכול לפסול את הרעיון לעסקה?',
  },
});
