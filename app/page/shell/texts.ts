const english = {
  language: 'Language',
  welcome: 'Welcome to Nimbrel',
  intro: 'Charts, orders, strategies and research for the US market, on your own computer.',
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
  serverNotes: {
    checking: 'Waiting for its first answer.',
    online: 'Runs on this computer and answers only here.',
    lost: 'Trying again every few seconds. If it stays away, restart Nimbrel.',
  },
  workspace: 'Workspace',
  workspaceState: 'Not included yet',
  workspaceNote: 'Sign-in, watchlist and charts are not part of this version.',
  messages: 'Messages',
  dismiss: 'Dismiss',
  serverBack: 'The server answers again',
  serverBackNote: 'Nothing to do: the page went on by itself.',
};

const hebrew: typeof english = {
  language: 'שפה',
  welcome: 'ברוכים הבאים ל-Nimbrel',
  intro: 'גרפים, הוראות, אסטרטגיות ומחקר לשוק האמריקאי, במחשב שלכם.',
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
  serverNotes: {
    checking: 'ממתין לתשובה הראשונה.',
    online: 'פועל במחשב הזה ועונה רק בו.',
    lost: 'מנסה שוב כל כמה שניות. אם אינו חוזר, הפעילו את Nimbrel מחדש.',
  },
  workspace: 'סביבת העבודה',
  workspaceState: 'עדיין לא כלולה',
  workspaceNote: 'הכניסה, רשימת המעקב והגרפים אינם חלק מגרסה זו.',
  messages: 'הודעות',
  dismiss: 'סגירה',
  serverBack: 'השרת עונה שוב',
  serverBackNote: 'אין צורך לעשות דבר: הדף המשיך בעצמו.',
};

export type Language = 'en' | 'he';
export type ShellTexts = typeof english;
export const shellTexts: Record<Language, ShellTexts> = { en: english, he: hebrew };
