const english = {
  language: 'Language',
  navigation: 'Navigation',
  screens: {
    watchList: 'Watch List',
    chart: 'Chart',
    stockScanner: 'Market Intelligence',
    aiResearch: 'AI Research',
    tradingMonitor: 'Trading Monitor',
    settings: 'Settings',
  },
  coming: 'This screen is not part of this version yet.',
  account: 'Account menu',
  signedInAs: 'Signed in as',
  signOut: 'Sign out',
  newYork: 'New York',
  phases: {
    premarket: 'Premarket',
    regular: 'Regular session',
    afterHours: 'After hours',
    closed: 'Market closed',
  },
  until: 'until',
  opens: 'opens',
  server: 'Local server',
  serverStates: {
    checking: 'Checking',
    online: 'Ready',
    lost: 'Not answering',
  },
  messages: 'Messages',
  dismiss: 'Dismiss',
  serverBack: 'The server answers again',
  serverBackNote: 'Nothing to do: the page went on by itself.',
};

const hebrew: typeof english = {
  language: 'שפה',
  navigation: 'ניווט',
  screens: {
    watchList: 'רשימת מעקב',
    chart: 'גרף',
    stockScanner: 'מודיעין שוק',
    aiResearch: 'מחקר AI',
    tradingMonitor: 'מעקב מסחר',
    settings: 'הגדרות',
  },
  coming: 'המסך הזה עדיין אינו חלק מגרסה זו.',
  account: 'תפריט חשבון',
  signedInAs: 'מחובר בתור',
  signOut: 'התנתקות',
  newYork: 'ניו יורק',
  phases: {
    premarket: 'טרום מסחר',
    regular: 'מסחר רגיל',
    afterHours: 'מסחר מאוחר',
    closed: 'השוק סגור',
  },
  until: 'עד',
  opens: 'נפתח',
  server: 'שרת מקומי',
  serverStates: {
    checking: 'בבדיקה',
    online: 'מוכן',
    lost: 'אינו עונה',
  },
  messages: 'הודעות',
  dismiss: 'סגירה',
  serverBack: 'השרת עונה שוב',
  serverBackNote: 'אין צורך לעשות דבר: הדף המשיך בעצמו.',
};

export type Language = 'en' | 'he';
export type ShellTexts = typeof english;
export const shellTexts: Record<Language, ShellTexts> = { en: english, he: hebrew };
