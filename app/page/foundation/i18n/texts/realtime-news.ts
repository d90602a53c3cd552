import { defineTexts } from '../../../../shared/define-texts';

export const realtimeNewsTexts = defineTexts({
  'realtimeNews.title': { en: 'Realtime News Feed', he: 'חדשות בזמן אמת' },
  'realtimeNews.feeds': {
    en: '{{count}} {{count|feed|feeds}}',
    he: '{{count}} {{count|מקור|מקורות}}',
  },
  'realtimeNews.setup': { en: 'Set up', he: 'הגדרה' },
  'realtimeNews.loadingTape': { en: 'Loading the live tape...', he: 'טוען מבזקים…' },
  'realtimeNews.connectX': {
    en: 'Connect X to stream live market headlines.',
    he: 'חברו את X כדי לקבל כותרות שוק חיות.',
  },
  'realtimeNews.emptyLoaded': { en: 'No live headlines loaded yet.', he: 'עוד לא נטענו כותרות.' },
  'realtimeNews.aiMarketBrief': { en: 'AI Market Brief', he: 'סקירת שוק AI' },
  'realtimeNews.savedBriefReady': {
    en: 'Saved market summary is ready.',
    he: 'סקירת השוק השמורה מוכנה.',
  },
  'realtimeNews.generatingBrief': {
    en: 'Generating a fresh market brief from the latest feed items...',
    he: 'כותב סקירת שוק חדשה מהפריטים האחרונים…',
  },
  'realtimeNews.runRefreshBrief': {
    en: 'Run refresh to generate a saved AI market brief from the latest feed items.',
    he: 'רעננו כדי לקבל סקירת שוק AI מהפריטים האחרונים.',
  },
  'realtimeNews.liveTape': { en: 'Live tape', he: 'מבזקים חיים' },
  'realtimeNews.hideBrief': { en: 'Hide AI brief', he: 'הסתרת הסקירה' },
  'realtimeNews.showBrief': { en: 'Show AI brief', he: 'הצגת הסקירה' },
  'realtimeNews.publisher': { en: 'Publisher', he: 'מקור' },
  'realtimeNews.allPublishers': { en: 'All publishers', he: 'כל המקורות' },
  'realtimeNews.refreshing': { en: 'Refreshing', he: 'מרענן' },
  'realtimeNews.refresh': { en: 'Refresh', he: 'רענון' },
  'realtimeNews.noSavedBriefRefreshing': {
    en: 'Generating the saved AI market brief...',
    he: 'כותב את סקירת השוק…',
  },
  'realtimeNews.noSavedBrief': {
    en: 'No saved AI market brief yet. Use refresh to fetch feeds and generate one in the backend.',
    he: 'עוד אין סקירת שוק שמורה. רעננו כדי להביא חדשות ולכתוב אחת.',
  },
  'realtimeNews.noHeadlinesPublisher': {
    en: 'No headlines from this publisher yet. Refresh the feed to check again.',
    he: 'עוד אין כותרות מהמקור הזה. רעננו כדי לבדוק שוב.',
  },
  'realtimeNews.noHeadlines': {
    en: 'Run the feed fetcher and refresh this panel to populate the tape.',
    he: 'רעננו את הלוח כדי להביא מבזקים.',
  },
  'realtimeNews.waitingTimestamp': { en: 'Waiting for timestamp', he: 'ממתין לשעה' },
  'realtimeNews.noTimestamp': { en: 'No timestamp', he: 'ללא שעה' },
  'realtimeNews.invalidDate': { en: 'Invalid date', he: 'תאריך לא תקין' },
  'realtimeNews.justNow': { en: 'just now', he: 'ממש עכשיו' },
  'realtimeNews.minutesAgo': { en: '{{count}}m ago', he: 'לפני {{count}} דק׳' },
  'realtimeNews.hoursAgo': { en: '{{count}}h ago', he: 'לפני {{count}} {{count|שעה|שעות}}' },
  'realtimeNews.daysAgo': { en: '{{count}}d ago', he: 'לפני {{count}} {{count|יום|ימים}}' },
  'realtimeNews.briefSourceCount': {
    en: '{{count}} {{count|feed|feeds}}',
    he: '{{count}} {{count|מקור|מקורות}}',
  },
  'realtimeNews.briefHeadlineCount': {
    en: '{{count}} {{count|headline|headlines}}',
    he: '{{count}} {{count|כותרת|כותרות}}',
  },
  'realtimeNews.briefLatestPerFeed': { en: '{{count}}/feed', he: '{{count}} למקור' },

  'realtimeNews.setup.state.notStarted': { en: 'Not set up', he: 'לא הוגדר' },
  'realtimeNews.setup.state.needsLogin': { en: 'Needs X login', he: 'נדרשת כניסה ל-X' },
  'realtimeNews.setup.state.connected': { en: 'Connected', he: 'מחובר' },
  'realtimeNews.setup.state.error': { en: 'Needs attention', he: 'דורש טיפול' },
  'realtimeNews.error.realtime_news_load_failed': {
    en: "The news can't be loaded.",
    he: 'לא ניתן לטעון את החדשות.',
  },
  'realtimeNews.error.realtime_news_refresh_failed': {
    en: 'The news could not be refreshed.',
    he: 'רענון החדשות נכשל.',
  },
  'realtimeNews.error.no_news_source': {
    en: 'No news source answered. Check the internet connection.',
    he: 'אף מקור חדשות לא ענה. בדקו את החיבור לאינטרנט.',
  },
  'realtimeNews.error.x_login_required': {
    en: 'Connect X to load its headlines.',
    he: 'כדי לטעון כותרות מ-X צריך להתחבר אליו.',
  },
  'realtimeNews.error.x_login_failed': {
    en: 'The sign-in at X was not completed. Try again.',
    he: 'ההתחברות ל-X לא הושלמה. נסו שוב.',
  },
  'realtimeNews.error.x_feed_unavailable': {
    en: "X can't be read now. Check how the accounts are written, or try again later.",
    he: 'לא ניתן לקרוא את X כרגע. בדקו שהחשבונות כתובים נכון, או נסו שוב מאוחר יותר.',
  },
  'realtimeNews.error.x_browser_missing': {
    en: 'Reading X needs Google Chrome, Microsoft Edge or Chromium.',
    he: 'כדי לקרוא את X צריך Google Chrome, Microsoft Edge או Chromium.',
  },
  'realtimeNews.error.setup_save_failed': {
    en: 'The accounts could not be saved.',
    he: 'שמירת החשבונות נכשלה.',
  },

  'realtimeNews.setup.title': { en: 'Add live X headlines', he: 'הוספת כותרות חיות מ-X' },
  'realtimeNews.setup.body': {
    en: 'Connect a local X session to stream market-news accounts straight into your live tape. Research, filings, and fundamentals keep working without it.',
    he: 'חברו את X מהמחשב הזה כדי שכותרות מחשבונות של חדשות שוק יזרמו ישר למבזקים. מחקר, דיווחים ונתונים פונדמנטליים פועלים גם בלעדיו.',
  },
  'realtimeNews.setup.settings': { en: 'Settings', he: 'הגדרות' },
  'realtimeNews.setup.accounts': { en: 'Accounts to follow', he: 'חשבונות למעקב' },
  'realtimeNews.setup.recommended': { en: 'Recommended', he: 'מומלצים' },
  'realtimeNews.setup.edit': { en: 'Edit', he: 'עריכה' },
  'realtimeNews.setup.handleHint': {
    en: 'One handle per line. The @ is optional.',
    he: 'חשבון אחד בכל שורה. אפשר בלי @.',
  },
  'realtimeNews.setup.saveAccounts': { en: 'Save accounts', he: 'שמירת החשבונות' },
  'realtimeNews.setup.useRecommended': { en: 'Use recommended', he: 'שימוש במומלצים' },
  'realtimeNews.setup.cancel': { en: 'Cancel', he: 'ביטול' },
  'realtimeNews.setup.connectSession': { en: 'Connect your X session', he: 'התחברות ל-X' },
  'realtimeNews.setup.waitingChrome': { en: 'Waiting for Chrome...', he: 'ממתין ל-Chrome…' },
  'realtimeNews.setup.reconnectX': { en: 'Reconnect X', he: 'חיבור מחדש ל-X' },
  'realtimeNews.setup.connectInChrome': { en: 'Connect X in Chrome', he: 'התחברות ל-X ב-Chrome' },
  'realtimeNews.setup.testFeed': { en: 'Test feed', he: 'בדיקת הפיד' },
  'realtimeNews.setup.privacy': {
    en: 'A Chrome window opens so you can sign in to X. We never see or store your password.',
    he: 'ייפתח חלון Chrome שבו תתחברו ל-X. איננו רואים או שומרים את הסיסמה.',
  },
  'realtimeNews.setup.invalidHandles': {
    en: 'Invalid X handles: {{handles}}',
    he: 'חשבונות X לא תקינים: {{handles}}',
  },
  'realtimeNews.setup.emptyHandles': {
    en: 'Add at least one X account.',
    he: 'הוסיפו לפחות חשבון X אחד.',
  },
  'realtimeNews.setup.loaded': {
    en: '{{headlines}} X headlines loaded from {{sources}} {{sourceLabel}}.',
    he: 'נטענו {{headlines}} כותרות X מתוך {{sources}} {{sourceLabel}}.',
  },
  'realtimeNews.setup.source': { en: 'source', he: 'מקור' },
  'realtimeNews.setup.sources': { en: 'sources', he: 'מקורות' },
});
