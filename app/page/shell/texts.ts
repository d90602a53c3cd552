import { useI18n, type Language } from '../foundation/i18n';

const english = {
  coming: 'This screen is not part of this version yet.',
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
  coming: 'המסך הזה עדיין אינו חלק מגרסה זו.',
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

const texts: Record<Language, typeof english> = { en: english, he: hebrew };

/** What only the workspace's frame says. */
export const useShellTexts = () => texts[useI18n().language];
