import { defineTexts } from '../../../../shared/define-texts';

export const aiDirectionTexts = defineTexts({
  'aiDirection.title': { en: 'AI Direction Predictor', he: 'חיזוי כיוון AI' },
  'aiDirection.badge': { en: 'Edge Estimate', he: 'הערכת יתרון' },
  'aiDirection.description': {
    en: 'Estimates whether price may touch the selected upside or downside target first; use as research context only, not as financial advice or a trade signal.',
    he: 'מעריך אם המחיר ייגע קודם ביעד העליון או התחתון. לצורכי מחקר בלבד; אינו ייעוץ השקעות או איתות מסחר.',
  },
  'aiDirection.generate': { en: 'Generate Prediction', he: 'יצירת תחזית' },
  'aiDirection.refreshPrediction': { en: 'Refresh Prediction', he: 'רענון התחזית' },
  'aiDirection.generating': { en: 'Generating...', he: 'מחשב…' },
  'aiDirection.switchCodex': { en: 'Switch AI provider to Codex', he: 'מעבר ל-Codex' },
  'aiDirection.switchClaude': { en: 'Switch AI provider to Claude Code', he: 'מעבר ל-Claude Code' },
  'aiDirection.switchBoth': {
    en: 'Send prediction requests to Codex and Claude Code',
    he: 'שליחת התחזית גם ל-Codex וגם ל-Claude Code',
  },
  'aiDirection.providerBoth': { en: 'Both', he: 'שניהם' },
  'aiDirection.horizon': { en: 'Horizon', he: 'טווח' },
  'aiDirection.horizonAria': {
    en: 'Set prediction horizon to {{minutes}} minutes',
    he: 'קביעת טווח התחזית ל-{{minutes}} דקות',
  },
  'aiDirection.targetPercent': { en: 'Target %', he: 'יעד %' },
  'aiDirection.targetAria': { en: 'Set target percent', he: 'קביעת יעד באחוזים' },
  'aiDirection.verdict': { en: 'Verdict', he: 'תחזית' },
  'aiDirection.horizonBadge': { en: '{{minutes}}m horizon', he: 'טווח {{minutes}} דק׳' },
  'aiDirection.resolve': { en: 'Resolve', he: 'תוצאה' },
  'aiDirection.matched': { en: 'Matched', he: 'פגעה' },
  'aiDirection.missed': { en: 'Missed', he: 'החטיאה' },
  'aiDirection.pending': { en: 'Pending', he: 'ממתינה' },
  'aiDirection.actual': { en: 'Actual', he: 'בפועל' },
  'aiDirection.waiting': { en: 'Waiting', he: 'ממתין' },
  'aiDirection.expires': { en: 'Expires', he: 'מסתיים' },
  'aiDirection.price': { en: 'Price', he: 'מחיר' },
  'aiDirection.referencePrice': { en: 'Reference Price', he: 'מחיר ייחוס' },
  'aiDirection.upTarget': { en: '+{{percent}}% Target', he: 'יעד \u200E+{{percent}}%' },
  'aiDirection.downTarget': { en: '-{{percent}}% Target', he: 'יעד \u200E-{{percent}}%' },
  'aiDirection.selectedSymbol': { en: 'Selected Symbol', he: 'הסימול שנבחר' },
  'aiDirection.why': { en: 'Why', he: 'למה' },
  'aiDirection.emptyParallel': {
    en: 'Generate parallel {{minutes}}-minute edge estimates for {{symbol}} from Codex and Claude Code using raw recent OHLCV bars with a {{target}}% target.',
    he: 'קבלו הערכות יתרון מקבילות ל-{{minutes}} דקות עבור {{symbol}} מ-Codex ומ-Claude Code, לפי נרות OHLCV גולמיים אחרונים ויעד של {{target}}%.',
  },
  'aiDirection.emptySingle': {
    en: 'Generate a {{minutes}}-minute edge estimate for {{symbol}} with a {{target}}% target.',
    he: 'קבלו הערכת יתרון ל-{{minutes}} דקות עבור {{symbol}}, עם יעד של {{target}}%.',
  },

  'aiDirection.probability.upFirst': { en: 'Up First', he: 'קודם למעלה' },
  'aiDirection.probability.downFirst': { en: 'Down First', he: 'קודם למטה' },
  'aiDirection.probability.noEdge': { en: 'No Edge', he: 'אין יתרון' },

  'aiDirection.error.invalidTarget': {
    en: 'Target percent must be a positive number',
    he: 'היעד חייב להיות מספר חיובי',
  },
  'aiDirection.error.invalidTargetHint': {
    en: 'client: Enter a numeric target percent such as 0.5',
    he: 'הזינו יעד מספרי באחוזים, למשל 0.5',
  },
  'aiDirection.error.partial': { en: 'Partial AI prediction result', he: 'התקבלה רק אחת מהתחזיות' },
  'aiDirection.error.generateFailed': {
    en: 'Failed to generate AI direction prediction',
    he: 'לא הצלחנו לקבל תחזית כיוון מה-AI',
  },

  'aiDirection.verdict.upFirst': { en: 'Up First', he: 'קודם למעלה' },
  'aiDirection.verdict.downFirst': { en: 'Down First', he: 'קודם למטה' },
  'aiDirection.verdict.insufficientData': { en: 'Insufficient Data', he: 'אין די נתונים' },
  'aiDirection.verdict.noEdge': { en: 'No Edge', he: 'אין יתרון' },

  'aiDirection.resolution.upFirst': { en: 'Up touched first', he: 'נגע קודם למעלה' },
  'aiDirection.resolution.downFirst': { en: 'Down touched first', he: 'נגע קודם למטה' },
  'aiDirection.resolution.noEdge': { en: 'No touch', he: 'ללא נגיעה' },
  'aiDirection.resolution.insufficientData': { en: 'Insufficient data', he: 'אין די נתונים' },
});
