import { defineTexts } from '../../../../shared/define-texts';

export const briefingTexts = defineTexts({
  'briefing.title': { en: 'Daily briefing', he: 'סקירה יומית' },
  'briefing.marketWide': { en: 'Market-wide', he: 'כלל השוק' },
  'briefing.loading': { en: 'Loading your briefing...', he: 'טוען את הסקירה…' },
  'briefing.generate': { en: 'Generate', he: 'יצירת סקירה' },
  'briefing.empty': {
    en: 'Get a snapshot of the market, the news and what it means for your portfolio.',
    he: 'תמונת מצב של השוק, החדשות ומה הן אומרות על התיק שלכם.',
  },
  'briefing.error': {
    en: "We couldn't generate the briefing. Please try again.",
    he: 'לא הצלחנו ליצור את הסקירה. נסו שוב.',
  },
  'briefing.retry': { en: 'Try again', he: 'נסו שוב' },
  'briefing.refresh': { en: 'Refresh', he: 'רענון' },
  'briefing.staleHint': {
    en: 'This briefing is from earlier today. The market has moved on to {{phase}}.',
    he: 'הסקירה הזו נכתבה מוקדם יותר היום. השוק כבר עבר לשלב: {{phase}}.',
  },
  'briefing.otherAccount': {
    en: 'This briefing was written for another account. Refresh it to read about this one.',
    he: 'הסקירה נכתבה עבור חשבון אחר. רעננו אותה כדי לקרוא על החשבון הזה.',
  },
  'briefing.ready': { en: 'Ready to read', he: 'מוכנה לקריאה' },
  'briefing.generatedAt': { en: 'Generated at {{time}}', he: 'נכתבה ב-{{time}}' },
  'briefing.disclaimer': {
    en: 'Information only — not investment advice.',
    he: 'למידע בלבד — לא ייעוץ השקעות.',
  },

  'briefing.stats.dailyPnl': { en: "Today's P&L", he: 'רווח היום' },
  'briefing.stats.unrealizedPnl': { en: 'Unrealized P&L', he: 'רווח לא ממומש' },
  'briefing.stats.netLiquidation': { en: 'Account value', he: 'שווי החשבון' },

  'briefing.phase.premarket': { en: 'Premarket', he: 'פרי-מרקט' },
  'briefing.phase.morning': { en: 'Morning session', he: 'מסחר הבוקר' },
  'briefing.phase.afternoon': { en: 'Afternoon update', he: 'עדכון צהריים' },
  'briefing.phase.afterclose': { en: 'After the close', he: 'אחרי הסגירה' },

  'briefing.mood.up': { en: 'Leaning higher', he: 'נוטה לעליות' },
  'briefing.mood.down': { en: 'Leaning lower', he: 'נוטה לירידות' },
  'briefing.mood.mixed': { en: 'Mixed', he: 'מעורב' },
  'briefing.mood.quiet': { en: 'Quiet', he: 'רגוע' },

  'briefing.section.news': { en: 'News that matters to you', he: 'חדשות שחשובות לכם' },
  'briefing.section.portfolio': { en: 'Your portfolio', he: 'התיק שלכם' },
  'briefing.section.watchToday': { en: 'What to watch today', he: 'אחרי מה לעקוב היום' },
  'briefing.section.biggerPicture': { en: 'The bigger picture', he: 'התמונה הגדולה' },

  // By the phase of the job that writes the briefing.
  'briefing.generating.default': { en: 'Preparing your briefing...', he: 'מכין את הסקירה…' },
  'briefing.generating.queued': { en: 'Queued...', he: 'בתור…' },
  'briefing.generating.preparing': { en: 'Getting started...', he: 'מתחיל…' },
  'briefing.generating.preparing_prompt': {
    en: 'Putting your snapshot together...',
    he: 'אוסף את תמונת המצב שלכם…',
  },
  'briefing.generating.running_ai': {
    en: 'Researching the news and writing your briefing...',
    he: 'חוקר את החדשות וכותב את הסקירה…',
  },
  'briefing.generating.persisting': { en: 'Almost done...', he: 'כמעט מוכן…' },
});
