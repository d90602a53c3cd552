import { defineTexts } from '../../../../shared/define-texts';

export const settingsTexts = defineTexts({
  'settings.categories': { en: 'Categories', he: 'קטגוריות' },
  'settings.headerSubtitle': {
    en: 'Everything the app needs to run on this computer, organized by purpose.',
    he: 'כל מה שהאפליקציה צריכה כדי לפעול במחשב הזה, מסודר לפי נושא.',
  },
  'settings.languageLabel': { en: 'App language', he: 'שפת האפליקציה' },
  'settings.loadingSettings': { en: 'Loading settings...', he: 'טוען הגדרות…' },
  'settings.noSettings': { en: 'No settings available.', he: 'אין הגדרות זמינות.' },
  'settings.unreadable': {
    en: "Your settings can't be read. No order is sent, changed or cancelled until they can.",
    he: 'אי אפשר לקרוא את ההגדרות שלכם. עד שיהיה אפשר, שום פקודה לא נשלחת, משתנה או מתבטלת.',
  },
  'settings.unreadableHint': {
    en: 'The file may belong to another user, for example after a start with sudo, or be locked by another program. The message above names it.',
    he: 'ייתכן שהקובץ שייך למשתמש אחר, למשל אחרי הפעלה עם sudo, או שתוכנה אחרת נועלת אותו. שמו מופיע בהודעה למעלה.',
  },
  'settings.openXLogin': { en: 'Open X login', he: 'התחברות ל-X' },
  'settings.resetSimulation': { en: 'Reset simulation', he: 'איפוס הסימולציה' },
  'settings.restartApp': { en: 'Restart app', he: 'הפעלה מחדש' },
  'settings.restarting': { en: 'Restarting...', he: 'מפעיל מחדש…' },
  'settings.restartHint': {
    en: 'Close and reopen Nimbrel to apply startup configuration changes.',
    he: 'סגרו את Nimbrel ופתחו שוב כדי להחיל שינויים בהגדרות ההפעלה.',
  },
  'settings.restartConfirm': {
    en: 'Restart Nimbrel now? The app will close and reopen to apply your changes.',
    he: 'להפעיל מחדש את Nimbrel? האפליקציה תיסגר ותיפתח שוב כדי להחיל את השינויים.',
  },
  'settings.restartUnsavedConfirm': {
    en: 'You have unsaved changes that will be lost on restart. Restart Nimbrel anyway?',
    he: 'יש שינויים שלא נשמרו, והם יאבדו בהפעלה מחדש. להפעיל מחדש את Nimbrel בכל זאת?',
  },
  'settings.saved': { en: 'Settings saved.', he: 'ההגדרות נשמרו.' },
  'settings.savedMessage': {
    en: 'Settings saved. Restart the app to apply startup configuration changes.',
    he: 'ההגדרות נשמרו. הפעילו מחדש כדי להחיל שינויים בהגדרות ההפעלה.',
  },
  'settings.accountNotSaved': {
    en: 'Not saved yet. Orders go to this account only once you save.',
    he: 'עדיין לא נשמר. פקודות יישלחו לחשבון הזה רק אחרי שתשמרו.',
  },
  'settings.automaticStrategies': {
    en: 'These strategies now send orders to the chosen account by themselves: {{strategies}}. Some may first ask you, above the chart.',
    he: 'מעכשיו האסטרטגיות האלה שולחות בעצמן פקודות לחשבון שנבחר: \u2068{{strategies}}\u2069. ייתכן שחלקן ישאלו אתכם קודם, מעל הגרף.',
  },
  'settings.searchPlaceholder': {
    en: 'Search settings - try "alpaca", "model", "gateway"...',
    he: 'חיפוש בהגדרות - למשל "alpaca", "מודל", "gateway"…',
  },
  'settings.secretSaved': {
    en: 'A secret is saved. Type a new one to replace it, or clear the field to remove it.',
    he: 'יש מפתח שמור. הקלידו מפתח חדש כדי להחליף אותו, או נקו את השדה כדי להסיר אותו.',
  },
  'settings.secretRemoved': {
    en: 'The saved secret is removed when you save.',
    he: 'המפתח השמור יוסר בשמירה.',
  },
  'settings.simResetConfirm': {
    en: 'Reset the local simulation account to starting cash? Existing trade history remains stored by account epoch.',
    he: 'לאפס את חשבון הסימולציה למזומן ההתחלתי? היסטוריית העסקאות תישמר לפי סבב.',
  },
  'settings.simResetMessage': {
    en: 'Simulation account reset. New epoch: {{epoch}}.',
    he: 'חשבון הסימולציה אופס. סבב חדש: {{epoch}}.',
  },
  'settings.title': { en: 'Settings', he: 'הגדרות' },
  'settings.version': { en: 'App version', he: 'גרסת האפליקציה' },
  'settings.waitingForLogin': { en: 'Waiting for login...', he: 'ממתין להתחברות…' },
  'settings.xLoginMessage': {
    en: 'Chrome will open for X login. Complete the sign-in there, then return to the app.',
    he: 'ייפתח חלון Chrome להתחברות ל-X. השלימו שם את ההתחברות וחזרו לאפליקציה.',
  },
  'settings.xLoginSuccess': {
    en: 'X login completed and cached locally.',
    he: 'ההתחברות ל-X הושלמה ונשמרה במחשב.',
  },

  'settings.connection.statusActive': { en: 'Active', he: 'פעיל' },
  'settings.connection.statusConfigured': { en: 'Configured', he: 'מוגדר' },
  'settings.connection.statusNotConfigured': { en: 'Not connected', he: 'לא מחובר' },
  'settings.connection.statusError': { en: 'Connection issue', he: 'בעיה בחיבור' },
  'settings.connection.statusChecking': { en: 'Checking…', he: 'בודק…' },
  'settings.connection.test': { en: 'Test connection', he: 'בדיקת חיבור' },
  'settings.connection.testing': { en: 'Testing…', he: 'בודק…' },
  'settings.connection.ok': { en: 'Connection works', he: 'החיבור עובד' },
  'settings.connection.failed': { en: 'Connection failed', he: 'החיבור נכשל' },
  'settings.connection.paper': 'Paper',
  'settings.connection.live': 'Live',
  'settings.connection.saveHint': {
    en: 'Verified. Click Save changes to keep this configuration.',
    he: 'החיבור אומת. לחצו על שמירת שינויים כדי לשמור את ההגדרה.',
  },
  'settings.connection.ibDownload': { en: 'Download IB Gateway', he: 'הורדת IB Gateway' },
  'settings.connection.ibHelp': {
    en: 'Run IB Gateway or Trader Workstation on this computer, then test the local API connection. Your IB login never passes through Nimbrel.',
    he: 'הפעילו במחשב הזה את IB Gateway או את Trader Workstation, ואז בדקו את החיבור ל-API המקומי. פרטי הכניסה ל-IB לא עוברים דרך Nimbrel.',
  },
  'settings.connection.ibRunFirst': {
    en: 'Make sure IB Gateway or TWS is running, then test again.',
    he: 'ודאו ש-IB Gateway או TWS פועלים, ואז בדקו שוב.',
  },
  'settings.connection.alpacaSignup': { en: 'Create Alpaca account', he: 'פתיחת חשבון Alpaca' },
  'settings.connection.alpacaDashboard': { en: 'Open dashboard', he: 'לחשבון Alpaca' },
  'settings.connection.alpacaHelp': {
    en: 'Create or open your Alpaca account, paste your API key and secret below, pick paper or live, then test.',
    he: 'פתחו חשבון Alpaca או היכנסו אליו, הדביקו למטה את ה-API Key ואת ה-Secret Key, בחרו Paper או Live ובדקו.',
  },
  'settings.connection.alpacaEnterFirst': {
    en: 'Enter your Alpaca API key and secret below, then test.',
    he: 'הזינו למטה את ה-API Key ואת ה-Secret Key של Alpaca, ואז בדקו.',
  },

  'settings.agents.title': { en: 'AI agent CLIs', he: 'סוכני AI' },
  'settings.agents.subtitle': {
    en: 'Local command-line AI agents Nimbrel runs for chat, analysis, and strategy authoring. Install the ones you want; pick which model each feature uses below.',
    he: 'סוכני AI משורת הפקודה שפועלים במחשב ומשמשים את Nimbrel לשיחה, לניתוח ולכתיבת אסטרטגיות. התקינו את מי שתרצו; למטה בוחרים מודל לכל תכונה.',
  },
  'settings.agents.recheck': { en: 'Re-check', he: 'בדיקה חוזרת' },
  'settings.agents.checking': { en: 'Checking…', he: 'בודק…' },
  'settings.agents.detected': { en: 'Installed', he: 'מותקן' },
  'settings.agents.notDetected': { en: 'Not installed', he: 'לא מותקן' },
  'settings.agents.install': { en: 'Install', he: 'התקנה' },
  'settings.agents.installing': { en: 'Opening installer…', he: 'פותח התקנה…' },
  'settings.agents.installStarted': {
    en: 'Installer opened in a terminal window. Finish the steps there, then Re-check. It can take a minute to appear.',
    he: 'ההתקנה נפתחה בחלון טרמינל. השלימו שם את הצעדים ולחצו על בדיקה חוזרת. זה יכול לקחת דקה.',
  },
  'settings.agents.installError': {
    en: 'Could not open the installer terminal.',
    he: 'לא הצלחנו לפתוח את חלון ההתקנה.',
  },
  'settings.agents.claude.name': 'Claude Code',
  'settings.agents.claude.desc': {
    en: "Anthropic's coding agent. Recommended for strategy authoring and trade analysis.",
    he: 'סוכן הקוד של Anthropic. מומלץ לכתיבת אסטרטגיות ולניתוח עסקאות.',
  },
  'settings.agents.codex.name': 'Codex',
  'settings.agents.codex.desc': {
    en: "OpenAI's command-line agent.",
    he: 'הסוכן של OpenAI לשורת הפקודה.',
  },
  'settings.agents.gemini.name': 'Gemini',
  'settings.agents.gemini.desc': {
    en: "Google's command-line agent.",
    he: 'הסוכן של Google לשורת הפקודה.',
  },
});
