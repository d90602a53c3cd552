import { defineTexts } from '../../../../shared/define-texts';

export const copilotTexts = defineTexts({
  'copilot.aiCopilot': 'AI Copilot',
  'copilot.askPlaceholder': {
    en: 'Ask about {{symbol}}, the chart, positions, or risk',
    he: 'שאלו על {{symbol}}, הגרף, הפוזיציות או הסיכון',
  },
  'copilot.alert.sectionTitle': { en: 'AI Copilot Alerts', he: 'התראות של AI Copilot' },
  'copilot.alert.listTitle': { en: 'Copilot Alerts', he: 'התראות של Copilot' },
  'copilot.alert.firedCount': {
    en: '{{count}} fired',
    he: '{{count}} {{count|הופעלה|הופעלו}}',
  },
  'copilot.alert.failedCount': {
    en: "{{count}} can't be checked",
    he: '{{count}} לא {{count|ניתנת|ניתנות}} לבדיקה',
  },
  'copilot.alert.defaultTitle': { en: 'Copilot Alert', he: 'התראה של Copilot' },
  'copilot.alert.oneShot': { en: 'one-shot', he: 'חד-פעמית' },
  'copilot.alert.until': { en: 'until {{end}}', he: 'עד {{end}}' },
  'copilot.alert.triggered': { en: 'triggered {{time}}', he: 'הופעלה ב-{{time}}' },
  'copilot.alert.endedUnfired': { en: 'ended without firing', he: 'הסתיימה בלי לפעול' },
  'copilot.alert.notificationTitle': {
    en: 'Copilot alert fired',
    he: 'התראה של Copilot הופעלה',
  },
  'copilot.alert.fired': { en: 'Fired', he: 'הופעלה' },
  'copilot.alert.firedAt': {
    en: '{{symbol}} fired {{time}}',
    he: '{{symbol}}: הופעלה ב-{{time}}',
  },
  'copilot.alert.expired': { en: 'Ended', he: 'הסתיימה' },
  'copilot.alert.setAgain': { en: 'Set again', he: 'הפעלה מחדש' },
  'copilot.alert.now': { en: 'now', he: 'עכשיו' },
  'copilot.alert.acknowledge': { en: 'Ack', he: 'ראיתי' },
  'copilot.alert.problem.code': { en: 'Missing alert engine code.', he: 'חסר הקוד של ההתראה.' },
  'copilot.alert.problem.expired': { en: 'The expiry time has passed.', he: 'מועד התפוגה עבר.' },
  'copilot.alert.problem.review': {
    en: 'The draft needs review before it can be armed.',
    he: 'יש לבדוק את הטיוטה לפני שמפעילים אותה.',
  },
  'copilot.alert.problem.symbol': { en: 'Missing symbol.', he: 'חסר סימול.' },
  'copilot.alert.problem.title': { en: 'Missing alert title.', he: 'חסרה כותרת להתראה.' },
  'copilot.alert.problem.trigger': {
    en: 'Missing trigger summary.',
    he: 'חסר תיאור של תנאי ההפעלה.',
  },
  'copilot.alert.ready': { en: 'Ready', he: 'מוכנה' },
  'copilot.alert.needsReview': { en: 'Needs review', he: 'דורשת בדיקה' },
  'copilot.alert.watching': { en: 'Watching', he: 'במעקב' },
  'copilot.alert.waiting': { en: 'Waiting', he: 'ממתינה' },
  'copilot.alert.waitingBecause': {
    en: 'The alert waits until it can be checked.',
    he: 'ההתראה ממתינה עד שיהיה אפשר לבדוק אותה.',
  },
  'copilot.alert.failed': { en: "Can't be checked", he: 'לא ניתנת לבדיקה' },
  'copilot.alert.failedBecause': {
    en: "The check failed, so the alert can't fire.",
    he: 'הבדיקה נכשלה, ולכן ההתראה לא יכולה לפעול.',
  },
  'copilot.alert.cancel': { en: 'Cancel', he: 'ביטול' },
  'copilot.alert.arm': { en: 'Arm alert', he: 'הפעלת ההתראה' },
  'copilot.alert.trigger': { en: 'Trigger', he: 'תנאי ההפעלה' },
  'copilot.alert.required': { en: 'Required', he: 'תנאים נדרשים' },
  'copilot.alert.ideal': { en: 'Ideal, not blocking', he: 'רצוי, לא חובה' },
  'copilot.alert.matchedNear': { en: 'Matched near {{price}}', he: 'התקיימה סביב {{price}}' },
  'copilot.alert.armed': {
    en: 'Alert armed for {{symbol}} until {{end}}. I will watch for: {{trigger}}',
    he: 'ההתראה על {{symbol}} פועלת עד {{end}}. התנאי: {{trigger}}',
  },
  'copilot.alert.draftCancelled': { en: 'Alert draft cancelled.', he: 'טיוטת ההתראה בוטלה.' },
  'copilot.alert.cancelled': { en: 'Alert cancelled: {{title}}', he: 'ההתראה בוטלה: {{title}}' },
  'copilot.noContext': {
    en: 'No watchlist context is available yet.',
    he: 'נתוני רשימת המעקב עוד לא נטענו. נסו שוב עוד רגע.',
  },
  'copilot.readingContext': {
    en: 'Reading current watchlist context...',
    he: 'קורא את נתוני רשימת המעקב…',
  },
  'copilot.noAnswer': {
    en: 'The copilot stream ended without an assistant response.',
    he: 'ה-Copilot סיים בלי לענות. נסו שוב.',
  },
  'copilot.requestFailed': { en: 'AI copilot request failed.', he: 'הפנייה ל-Copilot נכשלה.' },
  'copilot.outdatedProposal': {
    en: 'This proposal comes from an older version. Ask for it again.',
    he: 'ההצעה הזו מגיעה מגרסה קודמת. בקשו אותה שוב.',
  },
  'copilot.copy': { en: 'Copy', he: 'העתקה' },
  'copilot.copied': { en: 'Copied', he: 'הועתק' },
  'copilot.closeFullScreenChat': { en: 'Close full screen chat', he: 'יציאה משיחה במסך מלא' },
  'copilot.loadingProviderConfig': { en: 'Loading provider config', he: 'טוען הגדרות AI' },
  'copilot.newChat': { en: 'New chat', he: 'שיחה חדשה' },
  'copilot.openFullScreenChat': { en: 'Open full screen chat', he: 'שיחה במסך מלא' },
  'copilot.portfolioScope': { en: 'Portfolio', he: 'התיק' },
  'copilot.disclaimer': {
    en: 'AI Copilot can make mistakes. Always verify before making decisions.',
    he: 'AI Copilot עלול לטעות. בדקו תמיד לפני שמחליטים.',
  },

  'copilot.welcome.greeting': { en: 'Hi there! 👋', he: 'היי! 👋' },
  'copilot.welcome.subtitle': {
    en: "I'm your trading copilot. Ask me anything about {{symbol}}, the market, your portfolio, or how to use Nimbrel.",
    he: 'כאן ה-Copilot שלכם למסחר. שאלו אותי כל דבר על {{symbol}}, על השוק, על התיק שלכם או על השימוש ב-Nimbrel.',
  },

  'copilot.dailyBriefing.none': {
    en: "There's no briefing for today yet. Open the Daily briefing panel on the watchlist screen to generate one.",
    he: 'עוד אין סקירה להיום. פתחו את לוח הסקירה היומית במסך רשימת המעקב כדי ליצור אחת.',
  },
  'copilot.dailyBriefing.error': {
    en: "I couldn't load today's briefing. Please try again in a moment.",
    he: 'לא הצלחתי לטעון את הסקירה של היום. נסו שוב עוד רגע.',
  },

  'copilot.install.body': {
    en: 'I use {{agent}} to answer here, but it isn’t installed on this computer. Install it, then re-send your message — or pick another AI from the selector below.',
    he: 'כדי לענות כאן נדרש {{agent}}, אבל הוא לא מותקן במחשב הזה. התקינו אותו ושלחו שוב את ההודעה — או בחרו AI אחר למטה.',
  },
  'copilot.install.notInstalled': { en: 'Not installed', he: 'לא מותקן' },
  'copilot.install.installedTitle': { en: 'Installed', he: 'מותקן' },
  'copilot.install.cta': { en: 'Install {{agent}}', he: 'התקנת {{agent}}' },
  'copilot.install.installing': { en: 'Opening installer…', he: 'פותח התקנה…' },
  'copilot.install.recheck': { en: 'Re-check', he: 'בדיקה חוזרת' },
  'copilot.install.checking': { en: 'Checking…', he: 'בודק…' },
  'copilot.install.retry': { en: 'Re-send message', he: 'שליחה חוזרת' },

  'copilot.history.title': { en: 'Chat history', he: 'שיחות קודמות' },
  'copilot.history.empty': { en: 'No saved chats yet', he: 'עוד אין שיחות שמורות' },
  'copilot.history.delete': { en: 'Delete chat', he: 'מחיקת השיחה' },
  'copilot.history.untitled': { en: 'New conversation', he: 'שיחה חדשה' },

  'copilot.import.cancel': { en: 'Cancel', he: 'ביטול' },
  'copilot.import.cancelled': {
    en: 'Import cancelled. Simulation was not changed.',
    he: 'הייבוא בוטל. הסימולציה לא השתנתה.',
  },
  'copilot.import.cashLabel': { en: 'Cash', he: 'מזומן' },
  'copilot.import.cashPreviewTitle': { en: 'Cash preview', he: 'מזומן לאישור' },
  'copilot.import.cashSimulationOnly': {
    en: 'This updates Simulation available cash only after you confirm.',
    he: 'המזומן הזמין בסימולציה יתעדכן רק אחרי אישורכם.',
  },
  'copilot.import.cashSuccess': {
    en: 'Set Simulation available cash to {{cash}}.',
    he: 'המזומן הזמין בסימולציה עודכן ל-{{cash}}.',
  },
  'copilot.import.cashUnchanged': { en: 'Unchanged', he: 'ללא שינוי' },
  'copilot.import.cashUnchangedHint': {
    en: 'Add available cash in the same message, or send cash 25000 separately.',
    he: 'הוסיפו את המזומן הזמין באותה הודעה, או שלחו בנפרד cash 25000.',
  },
  'copilot.import.cashUpdating': { en: 'Updating...', he: 'מעדכן…' },
  'copilot.import.chooseIntro': {
    en: 'Pick the way that suits you: upload a screenshot from your trading account and I will read the positions and cash from it, or type the positions here in the chat.',
    he: 'בחרו מה שנוח לכם: העלו צילום מסך מחשבון המסחר, ואקרא ממנו את הפוזיציות והמזומן, או כתבו את הפוזיציות כאן בשיחה.',
  },
  'copilot.import.confirm': { en: 'Confirm import', he: 'אישור הייבוא' },
  'copilot.import.confirmCash': { en: 'Confirm cash', he: 'אישור המזומן' },
  'copilot.import.confirmRemove': { en: 'Confirm remove', he: 'אישור ההסרה' },
  'copilot.import.cost': { en: 'Price', he: 'מחיר' },
  'copilot.import.dropHere': { en: 'Drop the screenshot here', he: 'שחררו כאן את צילום המסך' },
  'copilot.import.imageInvalid': {
    en: 'That file could not be read. Upload a PNG, JPEG, WebP, or iPhone HEIC photo — or take a regular screenshot instead.',
    he: 'לא הצלחתי לקרוא את הקובץ. העלו תמונת PNG, JPEG, WebP או HEIC מ-iPhone — או צילום מסך רגיל.',
  },
  'copilot.import.imageMessage': {
    en: 'Uploaded a portfolio screenshot',
    he: 'העליתי צילום מסך של התיק',
  },
  'copilot.import.imageParsing': {
    en: 'Reading positions and cash from your screenshot...',
    he: 'קורא את הפוזיציות והמזומן מצילום המסך…',
  },
  'copilot.import.imageTooLarge': {
    en: 'The screenshot is larger than 10MB. Crop or compress it and try again.',
    he: 'צילום המסך גדול מ-10MB. חתכו או כווצו אותו ונסו שוב.',
  },
  'copilot.import.imageUploading': { en: 'Uploading screenshot...', he: 'מעלה את צילום המסך…' },
  'copilot.import.importing': { en: 'Importing...', he: 'מייבא…' },
  'copilot.import.insteadOf': { en: 'instead of {{held}}', he: 'במקום {{held}}' },
  'copilot.import.instructionsTitle': { en: 'Portfolio import', he: 'ייבוא תיק' },
  'copilot.import.needsReview': { en: 'Needs review', he: 'לבדיקה' },
  'copilot.import.optionChatBody': {
    en: 'Type or paste your positions, broker table rows, or CSV text and I will turn them into an import preview.',
    he: 'כתבו או הדביקו פוזיציות, שורות מטבלת הברוקר או CSV, ואכין מהם ייבוא לאישורכם.',
  },
  'copilot.import.optionChatHint': {
    en: 'You can also remove a symbol (remove NVDA) or set cash separately.',
    he: 'אפשר גם להסיר סימול (remove NVDA) או לקבוע מזומן בנפרד.',
  },
  'copilot.import.optionChatTitle': { en: 'Type it in chat', he: 'כתיבה בשיחה' },
  'copilot.import.optionScreenshotBody': {
    en: 'Take a screenshot of the positions screen in your trading account and I will read the symbols, quantities, prices, and cash from it.',
    he: 'צלמו את מסך הפוזיציות בחשבון המסחר, ואקרא ממנו את הסימולים, הכמויות, המחירים והמזומן.',
  },
  'copilot.import.optionScreenshotCta': { en: 'Choose image', he: 'בחירת תמונה' },
  'copilot.import.optionScreenshotHint': {
    en: 'You can also drag a file here or paste an image with Ctrl+V.',
    he: 'אפשר גם לגרור לכאן קובץ או להדביק תמונה עם Ctrl+V.',
  },
  'copilot.import.optionScreenshotTitle': { en: 'Upload a screenshot', he: 'העלאת צילום מסך' },
  'copilot.import.parsing': { en: 'Parsing portfolio import...', he: 'קורא את התיק…' },
  'copilot.import.placeholder': {
    en: 'Paste portfolio rows or CSV text...',
    he: 'הדביקו שורות מהתיק או CSV…',
  },
  'copilot.import.previewTitle': { en: 'Import preview', he: 'ייבוא לאישור' },
  'copilot.import.problem.cash': {
    en: 'Missing available cash amount',
    he: 'חסר סכום המזומן הזמין',
  },
  'copilot.import.problem.noPositions': {
    en: 'No positions were parsed yet.',
    he: 'לא נמצאו פוזיציות.',
  },
  'copilot.import.problem.noSymbols': {
    en: 'No symbols were selected for removal yet.',
    he: 'לא נבחרו סימולים להסרה.',
  },
  'copilot.import.problem.price': { en: 'missing position price', he: 'חסר מחיר קנייה' },
  'copilot.import.problem.quantity': { en: 'missing non-zero quantity', he: 'חסרה כמות שונה מאפס' },
  'copilot.import.problem.row': { en: 'Row {{number}}', he: 'שורה {{number}}' },
  'copilot.import.problem.symbol': { en: 'missing symbol', he: 'חסר סימול' },
  'copilot.import.quantity': { en: 'Qty', he: 'כמות' },
  'copilot.import.ready': { en: 'Ready', he: 'מוכן' },
  'copilot.import.removePreviewTitle': { en: 'Remove preview', he: 'הסרה לאישור' },
  'copilot.import.removeSimulationOnly': {
    en: 'This removal applies to Simulation only after you confirm.',
    he: 'ההסרה תחול רק על הסימולציה, ורק אחרי אישורכם.',
  },
  'copilot.import.removeSuccess': {
    en: 'Removed {{count}} {{count|position|positions}} from the Simulation workspace.',
    he: '{{count}} {{count|פוזיציה הוסרה|פוזיציות הוסרו}} מהסימולציה.',
  },
  'copilot.import.removing': { en: 'Removing...', he: 'מסיר…' },
  'copilot.import.simulationOnly': {
    en: 'This imports into Simulation only. No connected broker account will be changed.',
    he: 'הייבוא הוא לסימולציה בלבד. דבר לא ישתנה בחשבון ברוקר מחובר.',
  },
  'copilot.import.success': {
    en: 'Saved {{count}} {{count|position|positions}} into the Simulation workspace.',
    he: '{{count}} {{count|פוזיציה נשמרה|פוזיציות נשמרו}} בסימולציה.',
  },
  'copilot.import.successBrokerNote': {
    en: 'Your active broker is not Simulation, so the visible broker portfolio may not change until you switch broker mode to Simulation.',
    he: 'הברוקר הפעיל אינו הסימולציה, ולכן התיק המוצג עשוי לא להשתנות עד שתעברו לסימולציה.',
  },
  'copilot.import.symbol': { en: 'Symbol', he: 'סימול' },
  'copilot.import.uploadScreenshot': { en: 'Upload screenshot', he: 'העלאת צילום מסך' },
  'copilot.import.upsertNote': {
    en: 'New symbols are added. Existing symbols are updated with the new quantity and price.',
    he: 'סימולים חדשים יתווספו. בסימולים קיימים יתעדכנו הכמות והמחיר.',
  },

  'copilot.strategyLabCard.eyebrow': 'Strategy Lab',
  'copilot.strategyLabCard.created': { en: 'Saved to Strategy Lab.', he: 'נשמרה ב-Strategy Lab.' },
  'copilot.strategyLabCard.updated': {
    en: 'Updated in Strategy Lab.',
    he: 'עודכנה ב-Strategy Lab.',
  },
  'copilot.strategyLabCard.draft': { en: 'Draft', he: 'טיוטה' },
  'copilot.strategyLabCard.monitoring': { en: 'Active', he: 'פעילה' },
  'copilot.strategyLabCard.openLab': { en: 'Open Strategy Lab', he: 'פתיחת Strategy Lab' },
  'copilot.strategyLabCard.evidenceHint': {
    en: 'Run a backtest in the lab before activating or trading from its signals.',
    he: 'הריצו בקטסט לפני שמפעילים את האסטרטגיה או סוחרים לפי האיתותים שלה.',
  },

  'copilot.strategyRun.startBadge': { en: 'Start?', he: 'להפעיל?' },
  'copilot.strategyRun.startEffect': {
    en: 'Watches the market and raises signals. You approve every order.',
    he: 'תעקוב אחרי השוק ותשלח איתותים. כל פקודה דורשת את אישורכם.',
  },
  'copilot.strategyRun.startDone': { en: '{{name}} is running.', he: '{{name}} פועלת.' },
  'copilot.strategyRun.restart': {
    en: 'It is already running. Starting it again keeps its position and resets its results.',
    he: 'היא כבר פועלת. הפעלה מחדש שומרת על הפוזיציה שלה ומאפסת את התוצאות.',
  },
  'copilot.strategyRun.takesOver': {
    en: 'It takes over your own shares of this symbol, and may signal their sale. To prevent that, activate it in the Strategy Lab with "Ignore open position".',
    he: 'היא מאמצת גם את המניות שלכם בסימול הזה, ועשויה לאותת על מכירתן. כדי למנוע זאת, הפעילו אותה ב-Strategy Lab עם "התעלמות מפוזיציה פתוחה".',
  },
  'copilot.strategyRun.beside': {
    en: 'Also running on this symbol: {{names}}',
    he: 'פועלות גם על הסימול הזה: {{names}}',
  },
  'copilot.strategyRun.stopBadge': { en: 'Stop?', he: 'לכבות?' },
  'copilot.strategyRun.stopEffect': {
    en: 'Stops its signals. Shares that it holds stay in your account.',
    he: 'לא יגיעו ממנה עוד איתותים. מניות שהיא מחזיקה יישארו בחשבון.',
  },
  'copilot.strategyRun.stopDone': { en: '{{name}} has stopped.', he: '{{name}} כבויה.' },
  'copilot.strategyRun.changeBadge': { en: 'Change?', he: 'לשנות?' },
  'copilot.strategyRun.changeEffect': {
    en: 'Replaces the saved version. If it is active, it goes on with the new one and keeps its position.',
    he: 'מחליף את הגרסה השמורה. אם האסטרטגיה פעילה, היא תמשיך עם הגרסה החדשה ותשמור על הפוזיציה שלה.',
  },
  'copilot.strategyRun.changeDone': { en: '{{name}} has changed.', he: '{{name}} עודכנה.' },
  'copilot.strategyRun.cancelled': {
    en: 'Nothing changed for {{name}}.',
    he: 'דבר לא השתנה עבור {{name}}.',
  },
  'copilot.strategyRun.failed': {
    en: 'The Strategy Lab request failed.',
    he: 'הבקשה ל-Strategy Lab נכשלה.',
  },

  // Each `prompt` goes to the copilot as the user's own message.
  'copilot.suggest.dailyBriefing.label': {
    en: "What's my daily briefing?",
    he: 'מה בסקירה היומית?',
  },
  'copilot.suggest.opportunities.label': {
    en: 'Find trading opportunities in {{symbol}}',
    he: 'הזדמנויות מסחר עבור {{symbol}}',
  },
  'copilot.suggest.opportunities.prompt': {
    en: 'Scan the current {{symbol}} chart and context for actionable trading opportunities. Which setups look most promising right now, and what would confirm or invalidate each one?',
    he: 'אילו הזדמנויות מסחר יש עכשיו עבור {{symbol}} לפי הגרף וההקשר? אילו סטאפים נראים הכי מבטיחים, ומה יאשר או יפסול כל אחד מהם?',
  },
  'copilot.suggest.momentum.label': {
    en: 'Analyze {{symbol}} momentum',
    he: 'ניתוח המומנטום של {{symbol}}',
  },
  'copilot.suggest.momentum.prompt': {
    en: 'Analyze the current {{symbol}} momentum setup. Is this move confirmed, extended, or failing?',
    he: 'מה מצב המומנטום של {{symbol}} עכשיו? האם המהלך מאושר, מתוח מדי או נכשל?',
  },
  'copilot.suggest.portfolioRisk.label': {
    en: 'Review my portfolio risk',
    he: 'מה הסיכון בתיק שלי?',
  },
  'copilot.suggest.portfolioRisk.prompt': {
    en: 'Review my portfolio risk. Look at my current positions, exposure, and open orders, and flag the biggest risks I should watch.',
    he: 'מה הסיכון בתיק שלי? לפי הפוזיציות, החשיפה והפקודות הפתוחות, מהם הסיכונים הגדולים שכדאי לי לעקוב אחריהם?',
  },
  'copilot.suggest.strategy.label': { en: 'How do I build a strategy?', he: 'איך בונים אסטרטגיה?' },
  'copilot.suggest.strategy.prompt': {
    en: 'How do I build a trading strategy in Nimbrel? Walk me through the steps to create, test, and refine one.',
    he: 'איך בונים אסטרטגיית מסחר ב-Nimbrel? אשמח להסבר צעד אחר צעד: יצירה, בדיקה ושיפור.',
  },

  'copilot.strategyIntro.title': { en: 'Build a strategy', he: 'בניית אסטרטגיה' },
  'copilot.strategyIntro.subtitle': {
    en: 'Describe an idea in plain words. I research it, backtest it on real data, tune it with you, and deploy it as approval-only signals — no coding, no auto-trading.',
    he: 'תארו רעיון במילים פשוטות. אחקור אותו, אריץ בקטסט על נתונים אמיתיים, נכוונן אותו יחד, ואפעיל אותו כאיתותים לאישורכם — בלי קוד ובלי מסחר אוטומטי.',
  },
  'copilot.strategyIntro.dismiss': { en: 'Close', he: 'סגירה' },
  'copilot.strategyIntro.startersTitle': { en: 'Start with an idea', he: 'מתחילים מרעיון' },
  'copilot.strategyIntro.openLab': {
    en: 'Or manage existing strategies in the Strategy Lab',
    he: 'או ניהול האסטרטגיות הקיימות ב-Strategy Lab',
  },
  'copilot.strategyIntro.research.title': { en: 'Research', he: 'מחקר' },
  'copilot.strategyIntro.research.desc': {
    en: 'Tell me the idea; I study the data behind it.',
    he: 'ספרו לי את הרעיון, ואבדוק את הנתונים שמאחוריו.',
  },
  'copilot.strategyIntro.backtest.title': { en: 'Backtest', he: 'בקטסט' },
  'copilot.strategyIntro.backtest.desc': {
    en: 'I replay it on historical bars to see if it holds.',
    he: 'אריץ אותו על נתוני עבר ואבדוק אם הוא מחזיק.',
  },
  'copilot.strategyIntro.tune.title': { en: 'Tune', he: 'כוונון' },
  'copilot.strategyIntro.tune.desc': {
    en: 'We refine the rules together until it looks right.',
    he: 'נחדד יחד את הכללים עד שזה נראה נכון.',
  },
  'copilot.strategyIntro.deploy.title': { en: 'Deploy', he: 'הפעלה' },
  'copilot.strategyIntro.deploy.desc': {
    en: 'It runs live and surfaces signals you approve.',
    he: 'האסטרטגיה רצה בזמן אמת ומציגה איתותים לאישורכם.',
  },
  'copilot.strategyIntro.breakout.label': {
    en: 'Build a momentum breakout strategy for {{symbol}}',
    he: 'אסטרטגיית פריצת מומנטום עבור {{symbol}}',
  },
  'copilot.strategyIntro.breakout.prompt': {
    en: 'Help me build a momentum breakout strategy for {{symbol}}. Research a sensible setup, then back it up with a backtest.',
    he: 'אני רוצה לבנות אסטרטגיית פריצת מומנטום עבור {{symbol}}. קודם מחקר על סטאפ הגיוני, ואז בקטסט שיגבה אותו.',
  },
  'copilot.strategyIntro.vwap.label': {
    en: 'Create a VWAP reclaim strategy for {{symbol}}',
    he: 'אסטרטגיית חזרה מעל VWAP עבור {{symbol}}',
  },
  'copilot.strategyIntro.vwap.prompt': {
    en: 'Help me create a VWAP reclaim strategy for {{symbol}}. Propose entry/exit rules and backtest it on recent data.',
    he: 'אני רוצה ליצור אסטרטגיית חזרה מעל VWAP עבור {{symbol}}. אשמח להצעה לכללי כניסה ויציאה ולבקטסט על נתונים אחרונים.',
  },
  'copilot.strategyIntro.ownIdea.label': {
    en: 'I have my own idea — help me build it',
    he: 'יש לי רעיון משלי — נבנה אותו יחד',
  },
  'copilot.strategyIntro.ownIdea.prompt': {
    en: "I have a trading idea I'd like to turn into a strategy. Ask me what I need to define, then research and backtest it.",
    he: 'יש לי רעיון למסחר שאני רוצה להפוך לאסטרטגיה. מה צריך להגדיר? אחרי שאענה, נעבור למחקר ולבקטסט.',
  },

  'aiProviderConfig.aiSettings': { en: 'AI settings', he: 'הגדרות AI' },
  'aiProviderConfig.refresh': { en: 'Refresh', he: 'רענון' },
  'aiProviderConfig.modelLabel': { en: 'Model', he: 'מודל' },
  'aiProviderConfig.appDefault': { en: 'App default', he: 'ברירת המחדל' },
  'aiProviderConfig.noModelsCached': { en: 'No models cached', he: 'אין מודלים שמורים' },
  'aiProviderConfig.reasoningLabel': { en: 'Reasoning', he: 'חשיבה' },
  'aiProviderConfig.saving': { en: 'Saving...', he: 'שומר…' },
  'aiProviderConfig.failed.refresh': {
    en: 'The AI settings could not be refreshed.',
    he: 'רענון הגדרות ה-AI נכשל.',
  },
  'aiProviderConfig.failed.save': {
    en: 'The AI settings could not be saved. They count until you close this screen.',
    he: 'שמירת הגדרות ה-AI נכשלה. הן יחולו עד לסגירת המסך.',
  },
  'aiProviderConfig.failed.update': {
    en: 'The update failed. Run it in a terminal to see why.',
    he: 'העדכון נכשל. הריצו אותו בטרמינל כדי לראות למה.',
  },
  'aiProviderConfig.cliUpdateAvailable': {
    en: 'A newer {{label}} CLI is available (v{{version}}). New models may require the latest version.',
    he: 'יש גרסה חדשה של {{label}} CLI\u200F (v{{version}}). מודלים חדשים עשויים לדרוש את הגרסה האחרונה.',
  },
  'aiProviderConfig.cliUpdateNow': { en: 'Update now', he: 'עדכון עכשיו' },
  'aiProviderConfig.cliUpdating': {
    en: 'Updating... this can take a minute',
    he: 'מעדכן… זה יכול לקחת דקה',
  },
});
