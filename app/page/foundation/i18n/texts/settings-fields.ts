import { defineTexts } from '../../../../shared/define-texts';

export const settingsFieldTexts = defineTexts({
  'settings.category.trading.label': { en: 'Trading', he: 'מסחר' },
  'settings.category.trading.tagline': {
    en: "Pick the broker that fills orders, and configure each broker's credentials.",
    he: 'בחרו את הברוקר שמבצע את הפקודות, והגדירו את פרטי החיבור לכל ברוקר.',
  },
  'settings.category.ai.label': { en: 'AI Models', he: 'מודלי AI' },
  'settings.category.ai.tagline': {
    en: 'Pick the model and depth of reasoning for each installed AI agent.',
    he: 'בחרו מודל ועומק חשיבה לכל סוכן AI מותקן.',
  },
  'settings.category.preferences.label': { en: 'Preferences', he: 'העדפות' },
  'settings.category.preferences.tagline': {
    en: 'Personal preferences for the way the app behaves on this computer.',
    he: 'איך האפליקציה מתנהגת במחשב הזה.',
  },
  'settings.category.other.label': { en: 'Other', he: 'אחר' },
  'settings.category.other.tagline': {
    en: "Settings that haven't been categorized yet.",
    he: 'הגדרות שעוד לא שויכו לקטגוריה.',
  },

  'settings.subgroup.active.label': { en: 'Active broker', he: 'ברוקר פעיל' },
  'settings.subgroup.active.description': {
    en: 'Which broker the rest of the app talks to.',
    he: 'הברוקר שכל האפליקציה עובדת מולו.',
  },
  'settings.subgroup.ib.label': 'Interactive Brokers',
  'settings.subgroup.ib.description': {
    en: 'Connection details for the local IB Gateway or TWS.',
    he: 'פרטי החיבור ל-IB Gateway או ל-TWS במחשב הזה.',
  },
  'settings.subgroup.alpaca.label': 'Alpaca',
  'settings.subgroup.alpaca.description': {
    en: 'Alpaca API credentials for the selected paper or live account.',
    he: 'מפתחות ה-API של Alpaca לחשבון שנבחר, Paper או Live.',
  },
  'settings.subgroup.simulation.label': { en: 'Simulation broker', he: 'ברוקר סימולציה' },
  'settings.subgroup.simulation.description': {
    en: 'Local demo account used when no real broker is connected.',
    he: 'חשבון דמו מקומי, לשימוש כשאין ברוקר אמיתי מחובר.',
  },
  'settings.subgroup.claude.label': 'Claude Code',
  'settings.subgroup.claude.description': {
    en: 'Model and reasoning depth used when features run through Claude Code.',
    he: 'המודל ועומק החשיבה כשתכונות פועלות דרך Claude Code.',
  },
  'settings.subgroup.codex.label': 'Codex',
  'settings.subgroup.codex.description': {
    en: 'Model and reasoning depth used when features run through Codex (OpenAI).',
    he: 'המודל ועומק החשיבה כשתכונות פועלות דרך Codex (OpenAI).',
  },
  'settings.subgroup.gemini.label': 'Gemini',
  'settings.subgroup.gemini.description': {
    en: 'Models used when features run through Gemini.',
    he: 'המודלים כשתכונות פועלות דרך Gemini.',
  },
  'settings.subgroup.news.label': { en: 'News Catalyst sources', he: 'מקורות חדשות' },
  'settings.subgroup.news.description': {
    en: 'X accounts and login used by the news catalyst pipeline.',
    he: 'חשבונות X וההתחברות שמהם מגיעות החדשות לניתוח.',
  },
  'settings.subgroup.desktop.label': { en: 'Desktop app', he: 'אפליקציה למחשב' },
  'settings.subgroup.desktop.description': {
    en: 'Local desktop behavior for hidden or minimized windows.',
    he: 'מה קורה כשהחלון מוסתר או ממוזער.',
  },

  'settings.value.auto': { en: 'Auto Detect / Browser Default', he: 'אוטומטי / לפי הדפדפן' },
  'settings.value.broker.ib': 'Interactive Brokers',
  'settings.value.broker.alpaca': 'Alpaca',
  'settings.value.broker.simulation': { en: 'Simulation Demo', he: 'סימולציה' },
  'settings.value.boolean.false': { en: 'False', he: 'לא' },
  'settings.value.boolean.true': { en: 'True', he: 'כן' },
  'settings.value.trading.paper': 'Paper',
  'settings.value.trading.live': 'Live',
  'settings.value.effort.low': { en: 'Fast', he: 'מהיר' },
  'settings.value.effort.medium': { en: 'Balanced', he: 'מאוזן' },
  'settings.value.effort.high': { en: 'Detailed', he: 'מפורט' },
  'settings.value.effort.xhigh': { en: 'Very Detailed', he: 'מפורט מאוד' },
  'settings.value.effort.max': { en: 'Maximum', he: 'מרבי' },
  'settings.value.effort.default': { en: 'Default', he: 'ברירת מחדל' },
});
