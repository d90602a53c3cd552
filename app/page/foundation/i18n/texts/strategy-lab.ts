import { defineTexts } from '../../../../shared/define-texts';

export const strategyLabTexts = defineTexts({
  'strategyLab.title': 'Strategy Lab',
  'strategyLab.subtitle': {
    en: '{{deployed}} active · {{total}} saved',
    he: '{{deployed}} בפעולה · {{total}} {{total|שמורה|שמורות}}',
  },
  'strategyLab.openHelp': { en: 'Open Strategy Lab help', he: 'עזרה על Strategy Lab' },
  'strategyLab.close': { en: 'Close', he: 'סגירה' },
  'strategyLab.empty': { en: 'No strategies yet', he: 'עוד אין אסטרטגיות' },
  'strategyLab.emptyHint': {
    en: 'Ask the AI Copilot to research a pattern and save it as a strategy.',
    he: 'בקשו מ-AI Copilot לחקור תבנית ולשמור אותה כאסטרטגיה.',
  },
  'strategyLab.everySecs': { en: 'every {{secs}}s', he: 'כל {{secs}} שנ׳' },
  'strategyLab.cadence': { en: 'Check every (sec)', he: 'בדיקה כל (שנ׳)' },
  'strategyLab.sessionStart': { en: 'Session start', he: 'תחילת מסחר' },
  'strategyLab.sessionEnd': { en: 'Session end', he: 'סוף מסחר' },
  'strategyLab.sessionHint': {
    en: 'These hours set both when the strategy is checked and the hours it may trade — they’re kept in sync with the strategy’s own session window.',
    he: 'השעות קובעות גם מתי האסטרטגיה נבדקת וגם מתי מותר לה לסחור — הן תמיד תואמות לשעות שמוגדרות באסטרטגיה עצמה.',
  },
  'strategyLab.ignoreOpenPositionLabel': {
    en: 'Ignore open position',
    he: 'התעלמות מפוזיציה פתוחה',
  },
  'strategyLab.ignoreOpenPositionHint': {
    en: 'Let this strategy emit entry signals even when the broker already has a position in the same symbol. Otherwise it takes over shares of this symbol that you hold, and may signal their sale.',
    he: 'האסטרטגיה תשלח איתותי כניסה גם כשכבר יש אצל הברוקר פוזיציה באותו סימול. אחרת היא מאמצת מניות של הסימול הזה שכבר ברשותכם, ועשויה לאותת על מכירתן.',
  },
  'strategyLab.ignoreOpenPositionActive': {
    en: 'Ignoring open position',
    he: 'מתעלמת מפוזיציה פתוחה',
  },
  'strategyLab.confirmDeploy': { en: 'Activate', he: 'הפעלה' },
  'strategyLab.deploying': { en: 'Activating…', he: 'מפעיל…' },
  'strategyLab.cancel': { en: 'Cancel', he: 'ביטול' },
  'strategyLab.runNow': { en: 'Run now', he: 'הרצה עכשיו' },
  'strategyLab.running': { en: 'Running…', he: 'מריץ…' },
  'strategyLab.stop': { en: 'Deactivate', he: 'כיבוי' },
  'strategyLab.backtesting': { en: 'Testing…', he: 'בודק…' },
  'strategyLab.delete': { en: 'Delete', he: 'מחיקה' },
  'strategyLab.confirmDelete': { en: 'Delete this strategy?', he: 'למחוק את האסטרטגיה?' },
  'strategyLab.deleteLeavesOpen': {
    en: 'Its {{symbol}} position or order may still be open at your broker. Once it is deleted, nobody signals the exit.',
    he: 'ייתכן שפוזיציה או פקודה שלה ב-{{symbol}} עדיין פתוחה אצל הברוקר. אחרי המחיקה לא יהיה איתות על יציאה.',
  },
  'strategyLab.footerNote': {
    en: 'Active strategies run on the server and surface reviewable signals. They never submit trades on their own.',
    he: 'אסטרטגיות פעילות רצות בשרת ומציגות איתותים לבדיקה. הן אף פעם לא שולחות עסקאות לבד.',
  },
  'strategyLab.log': { en: 'Log', he: 'יומן' },
  'strategyLab.logLoading': { en: 'Loading…', he: 'טוען…' },
  'strategyLab.logEmpty': {
    en: 'No activity yet — it logs each evaluation once it runs.',
    he: 'עוד אין פעילות — כל בדיקה תירשם כאן אחרי ההרצה.',
  },
  'strategyLab.soundOnTitle': {
    en: 'Signal sound is enabled for this strategy',
    he: 'צליל האיתות פועל לאסטרטגיה הזו',
  },
  'strategyLab.soundOffTitle': {
    en: 'Enable sound for new signals from this strategy',
    he: 'הפעלת צליל לאיתותים חדשים מהאסטרטגיה הזו',
  },
  'strategyLab.symbolLabel': { en: 'Symbol', he: 'סימול' },

  'strategyLab.status.deployed': { en: 'Active', he: 'פעילה' },
  'strategyLab.status.draft': { en: 'Draft', he: 'טיוטה' },

  'strategyLab.tabs.mine': { en: 'My strategies', he: 'האסטרטגיות שלי' },
  'strategyLab.tabs.starters': { en: 'Ready-made strategies', he: 'אסטרטגיות מוכנות' },

  'strategyLab.card.view': { en: 'View', he: 'הצגה' },
  'strategyLab.card.backtestCta': { en: 'Backtest', he: 'בקטסט' },
  'strategyLab.card.perfLine': {
    en: '{{wins}}/{{trades}} {{trades|trade|trades}} won',
    he: '{{wins}}/{{trades}} {{trades|עסקה|עסקאות}} ברווח',
  },

  'strategyLab.backtest.run': { en: 'Run', he: 'הרצה' },
  'strategyLab.backtest.window': { en: 'Window', he: 'תקופה' },
  'strategyLab.backtest.notional': { en: 'Per trade', he: 'לעסקה' },
  'strategyLab.backtest.sizeHint': {
    en: 'The amount counts in this test only: live signals use the strategy’s own, {{amount}}, which the copilot can change. A trade is for whole shares or coins, at least one, whatever that costs. Fees and slippage aren’t counted.',
    he: 'הסכום תקף לבדיקה הזו בלבד: איתותים בזמן אמת משתמשים בסכום של האסטרטגיה עצמה, {{amount}}, שה-Copilot יכול לשנות. כל עסקה היא של מניות או מטבעות שלמים, לפחות אחד, בכל מחיר. עמלות והחלקה במחיר לא נכללות.',
  },
  'strategyLab.backtest.noSummary': {
    en: 'Backtest finished without summary stats.',
    he: 'הבקטסט הסתיים ללא נתוני סיכום.',
  },
  'strategyLab.backtest.error': {
    en: 'Backtest failed: {{error}}',
    he: 'הבקטסט נכשל: \u2068{{error}}\u2069',
  },
  'strategyLab.backtest.hypothetical': {
    en: 'Historical test only. Active strategies still surface reviewable signals; they never trade on their own.',
    he: 'בדיקה על נתוני עבר בלבד. גם אסטרטגיות פעילות רק מציגות איתותים לבדיקה; הן אף פעם לא סוחרות לבד.',
  },
  'strategyLab.backtest.verdictProfit': {
    en: 'Would have made {{pnl}} over {{trades}} {{trades|trade|trades}} ({{winRate}}% wins)',
    he: 'הייתה מרוויחה {{pnl}} ב-{{trades}} {{trades|עסקה|עסקאות}} ({{winRate}}% הצלחה)',
  },
  'strategyLab.backtest.verdictLoss': {
    en: 'Would have lost {{pnl}} over {{trades}} {{trades|trade|trades}} ({{winRate}}% wins)',
    he: 'הייתה מפסידה {{pnl}} ב-{{trades}} {{trades|עסקה|עסקאות}} ({{winRate}}% הצלחה)',
  },
  'strategyLab.backtest.verdictNoTrades': {
    en: 'No trades in this window, which has {{bars}} {{bars|bar|bars}} — try a longer period.',
    he: 'אין עסקאות בתקופה הזו, שיש בה {{bars}} {{bars|נר|נרות}} — נסו תקופה ארוכה יותר.',
  },
  'strategyLab.backtest.verdictNoTradesInLongest': {
    en: 'No trades in this window, which has {{bars}} {{bars|bar|bars}}. If the strategy needs more, as for a long average, ask the copilot for a longer test.',
    he: 'אין עסקאות בתקופה הזו, שיש בה {{bars}} {{bars|נר|נרות}}. אם האסטרטגיה צריכה יותר, למשל לממוצע ארוך, בקשו מה-Copilot בדיקה ארוכה יותר.',
  },
  'strategyLab.backtest.verdictNoTradesOfAll': {
    en: 'No trades in this window.',
    he: 'אין עסקאות בתקופה הזו.',
  },
  'strategyLab.backtest.seenAtOnce': {
    en: 'Each decision sees the newest {{seenAtOnce}} of these {{bars}} bars. An active strategy never sees more.',
    he: 'כל החלטה רואה את {{seenAtOnce}} הנרות האחרונים מתוך {{bars}}. גם אסטרטגיה פעילה לא רואה יותר.',
  },
  'strategyLab.backtest.verdictMistakes': {
    en: 'No trades in this window. The strategy has mistakes.',
    he: 'אין עסקאות בתקופה הזו. יש טעויות באסטרטגיה.',
  },
  'strategyLab.backtest.mistakes': {
    en: 'Mistakes in the strategy’s decisions',
    he: 'טעויות בהחלטות של האסטרטגיה',
  },
  'strategyLab.backtest.output': {
    en: 'Output of the strategy: the newest lines of print and debug',
    he: 'הפלט של האסטרטגיה: השורות האחרונות של print ו-debug',
  },
  'strategyLab.backtest.equityTitle': {
    en: 'Account value over the test',
    he: 'שווי החשבון לאורך הבדיקה',
  },
  'strategyLab.backtest.equityNote': {
    en: 'The curve updates at each closed trade (realized P&L).',
    he: 'העקומה מתעדכנת בכל סגירת עסקה (רווח ממומש).',
  },
  'strategyLab.backtest.tradesToggle': {
    en: 'Show all {{count}} trades',
    he: 'הצגת כל {{count}} העסקאות',
  },
  'strategyLab.backtest.tradesToggleHide': { en: 'Hide trades', he: 'הסתרת עסקאות' },
  'strategyLab.backtest.period.1d': '1D',
  'strategyLab.backtest.period.5d': '5D',
  'strategyLab.backtest.period.1m': '1M',
  'strategyLab.backtest.period.2m': '2M',
  'strategyLab.backtest.period.3m': '3M',
  'strategyLab.backtest.col.side': { en: 'Side', he: 'כיוון' },
  'strategyLab.backtest.col.qty': { en: 'Qty', he: 'כמות' },
  'strategyLab.backtest.col.entry': { en: 'Entry', he: 'כניסה' },
  'strategyLab.backtest.col.exit': { en: 'Exit', he: 'יציאה' },
  'strategyLab.backtest.col.reason': { en: 'Reason', he: 'סיבה' },

  'strategyLab.run.signal': {
    en: 'Signal: {{side}} {{quantity}} @ {{price}}',
    he: 'איתות: {{side}} {{quantity}} ב-{{price}}',
  },
  'strategyLab.run.noSignal': { en: 'No signal ({{action}})', he: 'אין איתות ({{action}})' },
  'strategyLab.run.skipped': { en: 'Skipped: {{reason}}', he: 'דילוג: {{reason}}' },
  'strategyLab.run.otherAccount': {
    en: 'Not run: it has nothing to close here.',
    he: 'לא הורצה: אין לה כאן מה לסגור.',
  },
  'strategyLab.run.error': { en: 'Error: {{error}}', he: 'שגיאה: \u2068{{error}}\u2069' },

  'strategyLab.worksElsewhere': {
    en: 'It works in another account: {{account}}. Here, it only closes its own positions.',
    he: 'האסטרטגיה פועלת בחשבון אחר: \u2068{{account}}\u2069. כאן היא רק סוגרת פוזיציות שפתחה בעצמה.',
  },

  'strategyLab.perf.title': { en: 'Active performance', he: 'ביצועים בפועל' },
  'strategyLab.perf.sinceDeploy': { en: 'since activated', he: 'מאז ההפעלה' },
  'strategyLab.perf.none': {
    en: 'No closed trades yet — stats appear after the first round trip.',
    he: 'עוד אין עסקאות סגורות — הנתונים יופיעו אחרי הכניסה והיציאה הראשונות.',
  },
  'strategyLab.perf.estimated': {
    en: '≈ An order filled while Nimbrel wasn’t connected, and counts at the price at which it was placed.',
    he: '≈ פקודה בוצעה כש-Nimbrel לא היה מחובר, והיא נספרת לפי המחיר שנקבע בה.',
  },
  'strategyLab.perf.size': { en: 'Position size', he: 'גודל פוזיציה' },
  'strategyLab.perf.start': { en: 'Start', he: 'התחלה' },
  'strategyLab.perf.shares': {
    en: '≈ {{count}} sh / trade',
    he: '≈ {{count}} {{count|מניה|מניות}} לעסקה',
  },
  'strategyLab.perf.netPnl': { en: 'Net P&L', he: 'רווח נקי' },
  'strategyLab.perf.trades': { en: 'Trades', he: 'עסקאות' },
  'strategyLab.perf.won': { en: '{{wins}} won', he: '{{wins}} ברווח' },
  'strategyLab.perf.winRate': { en: 'Win rate', he: 'אחוז הצלחה' },
  'strategyLab.perf.profitFactor': { en: 'Profit factor', he: 'פרופיט-פקטור' },
  'strategyLab.perf.avgTrade': { en: 'Avg / trade', he: 'ממוצע לעסקה' },
  'strategyLab.perf.maxDd': { en: 'Max drawdown', he: 'דרואדאון מרבי' },

  'strategyLab.brief.title': { en: 'Strategy brief', he: 'תקציר האסטרטגיה' },
  'strategyLab.brief.session': { en: 'Session', he: 'שעות מסחר' },
  'strategyLab.brief.timeframe': { en: 'Timeframe', he: 'טיים-פריים' },
  'strategyLab.brief.perTrade': { en: 'Per trade', he: 'לעסקה' },
  'strategyLab.brief.cadence': { en: 'Checks', he: 'בדיקה' },
  'strategyLab.brief.noDescription': {
    en: 'No description provided for this strategy yet.',
    he: 'עוד אין תיאור לאסטרטגיה הזו.',
  },
  'strategyLab.brief.lastBacktest': { en: 'Last backtest', he: 'בקטסט אחרון' },
  'strategyLab.brief.lastBacktestValue': {
    en: '{{pnl}} · {{wins}}/{{trades}} · {{winRate}}% win',
    he: '\u2066{{pnl}}\u2069 · {{wins}}/{{trades}} · {{winRate}}% הצלחה',
  },

  'strategyLab.infographic.heading': { en: 'Visual brief', he: 'תקציר חזותי' },
  'strategyLab.infographic.subtitle': {
    en: 'AI-generated one-pager · ~90s',
    he: 'עמוד אחד שה-AI יוצר · כ-90 שנ׳',
  },
  'strategyLab.infographic.create': { en: 'Create infographic', he: 'יצירת אינפוגרפיקה' },
  'strategyLab.infographic.refresh': { en: 'Regenerate', he: 'יצירה מחדש' },
  'strategyLab.infographic.creating': { en: 'Creating… ~{{sec}}s', he: 'יוצר… כ-{{sec}} שנ׳' },
  'strategyLab.infographic.elapsed': { en: '{{sec}}s elapsed', he: 'עברו {{sec}} שנ׳' },
  'strategyLab.infographic.avg': { en: 'avg ~{{sec}}s', he: 'ממוצע כ-{{sec}} שנ׳' },
  'strategyLab.infographic.openFull': { en: 'Open full size', he: 'פתיחה בגודל מלא' },
  'strategyLab.infographic.close': { en: 'Close preview', he: 'סגירת התצוגה' },
  'strategyLab.infographic.error': {
    en: 'Could not generate the infographic. Please try again.',
    he: 'לא הצלחנו ליצור את האינפוגרפיקה. נסו שוב.',
  },
  'strategyLab.infographic.previewAlt': {
    en: 'Visual brief for {{name}}',
    he: 'תקציר חזותי של {{name}}',
  },

  'strategyLab.gettingStarted.title': {
    en: 'New here? Three steps to your first strategy',
    he: 'חדשים כאן? שלושה צעדים לאסטרטגיה הראשונה',
  },
  'strategyLab.gettingStarted.step1': {
    en: 'Add a ready-made strategy',
    he: 'הוסיפו אסטרטגיה מוכנה',
  },
  'strategyLab.gettingStarted.step2': {
    en: 'Backtest it on history',
    he: 'בדקו אותה על נתוני עבר',
  },
  'strategyLab.gettingStarted.step3': {
    en: 'Activate it to get trade signals',
    he: 'הפעילו אותה וקבלו איתותי מסחר',
  },
  'strategyLab.gettingStarted.cta': {
    en: 'Browse ready-made strategies',
    he: 'לאסטרטגיות המוכנות',
  },
  'strategyLab.gettingStarted.dismiss': { en: 'Hide', he: 'הסתרה' },

  'strategyLab.starters.intro': {
    en: 'Ready-made starting points you can add with one click, then backtest, tune, and activate. Nothing trades on its own — you approve every order.',
    he: 'נקודות פתיחה מוכנות שמוסיפים בלחיצה, ואז בודקים, מכווננים ומפעילים. דבר לא נסחר מעצמו — כל פקודה באישורכם.',
  },
  'strategyLab.starters.badge': { en: 'Ready-made', he: 'מוכנה' },
  'strategyLab.starters.add': { en: 'Add strategy', he: 'הוספה' },
  'strategyLab.starters.adding': { en: 'Adding…', he: 'מוסיף…' },
  'strategyLab.starters.added': { en: 'Added', he: 'נוספה' },
  'strategyLab.starters.orb.tagline': {
    en: 'Buy the break above the first 15 minutes of the day.',
    he: 'קונים את הפריצה מעל 15 הדקות הראשונות של היום.',
  },
  'strategyLab.starters.orb.how.1': {
    en: 'Waits out the first 15 minutes and marks their high and low',
    he: 'מחכה 15 דקות ומסמנת את הגבוה והנמוך שלהן',
  },
  'strategyLab.starters.orb.how.2': {
    en: 'Buys the first close above that high',
    he: 'קונה בסגירה הראשונה מעל הגבוה',
  },
  'strategyLab.starters.orb.how.3': {
    en: 'Stop under the range low, target twice the risk',
    he: 'סטופ מתחת לנמוך, יעד של פי שניים מהסיכון',
  },
  'strategyLab.starters.vwapReclaim.tagline': {
    en: 'Buy when price recovers the session VWAP on a green bar.',
    he: 'קונים כשהמחיר חוזר מעל ה-VWAP היומי בנר ירוק.',
  },
  'strategyLab.starters.vwapReclaim.how.1': {
    en: 'Watches for price crossing back above the session VWAP',
    he: 'מחכה שהמחיר יחצה חזרה אל מעל ה-VWAP היומי',
  },
  'strategyLab.starters.vwapReclaim.how.2': {
    en: 'Enters long on a green reclaim bar',
    he: 'נכנסת ללונג בנר ירוק שחוזר מעליו',
  },
  'strategyLab.starters.vwapReclaim.how.3': {
    en: 'Stop under the entry bar, exits early if VWAP is lost again',
    he: 'סטופ מתחת לנר הכניסה, ויציאה מוקדמת אם ה-VWAP נשבר שוב',
  },
  'strategyLab.starters.rsiDip.tagline': {
    en: 'Buy the bounce out of an oversold dip.',
    he: 'קונים את הקפיצה ממצב של מכירת יתר.',
  },
  'strategyLab.starters.rsiDip.how.1': {
    en: 'Waits for RSI to drop below 30 (oversold)',
    he: 'מחכה ש-RSI יירד מתחת ל-30 (מכירת יתר)',
  },
  'strategyLab.starters.rsiDip.how.2': {
    en: 'Buys when RSI crosses back up through 30',
    he: 'קונה כש-RSI חוזר וחוצה את 30 כלפי מעלה',
  },
  'strategyLab.starters.rsiDip.how.3': {
    en: '1.5% protective stop, exits once RSI recovers to neutral',
    he: 'סטופ הגנה של 1.5%, ויציאה כש-RSI חוזר לנייטרלי',
  },

  'strategyLab.detail.back': { en: 'All strategies', he: 'כל האסטרטגיות' },
  'strategyLab.detail.about': { en: 'How it works', he: 'איך זה עובד' },
  'strategyLab.detail.params': { en: 'Adjust parameters manually', he: 'כוונון ידני של הפרמטרים' },
  'strategyLab.detail.paramsSave': { en: 'Save changes', he: 'שמירת שינויים' },
  'strategyLab.detail.paramsSaving': { en: 'Saving…', he: 'שומר…' },
  'strategyLab.detail.paramsSaved': { en: 'Saved', he: 'נשמר' },
  'strategyLab.detail.paramsError': {
    en: 'Could not save the parameters. Please try again.',
    he: 'לא הצלחנו לשמור את הפרמטרים. נסו שוב.',
  },
  'strategyLab.detail.backtestTitle': { en: 'Test on history', he: 'בדיקה על נתוני עבר' },
  'strategyLab.detail.backtestHint': {
    en: 'Run the strategy over past market data to see how it would have done. No real orders are sent.',
    he: 'הריצו את האסטרטגיה על נתוני שוק מהעבר וראו מה היה קורה. לא נשלחות פקודות אמיתיות.',
  },
  'strategyLab.detail.editWithAi': { en: 'Edit strategy', he: 'עריכת אסטרטגיה' },
  // Prefills the copilot's input; the user types the change after the trailing space.
  'strategyLab.detail.editPrompt': {
    en: 'Help me edit my strategy "{{name}}" — I\'d like to ',
    he: 'עזרה בעריכת האסטרטגיה שלי "{{name}}" — אני רוצה ',
  },
  'strategyLab.detail.tuneParams': { en: 'Optimize with AI', he: 'שיפור עם AI' },
  'strategyLab.detail.tunePrompt': {
    en: 'Tune the parameters of my strategy "{{name}}" to improve its backtest results.',
    he: 'אפשר לכוונן את הפרמטרים של האסטרטגיה שלי "{{name}}" כדי לשפר את תוצאות הבקטסט?',
  },
  'strategyLab.detail.deployTitle': { en: 'Go live', he: 'הפעלה' },
  'strategyLab.detail.deployHint': {
    en: 'Activating never trades for you — the strategy suggests orders and you approve each one.',
    he: 'ההפעלה לא סוחרת במקומכם — האסטרטגיה מציעה פקודות, ואתם מאשרים כל אחת.',
  },
});
