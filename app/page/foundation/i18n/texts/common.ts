import { defineTexts } from '../../../../shared/define-texts';

export const commonTexts = defineTexts({
  'common.panelLoadFailed': {
    en: 'This panel could not be loaded. Restart the app to try again.',
    he: 'לא הצלחנו לטעון את הלוח הזה. הפעילו מחדש את האפליקציה כדי לנסות שוב.',
  },
  'common.serverStopped': {
    en: 'Nimbrel stopped responding. Close the app and start it again, then retry.',
    he: 'Nimbrel הפסיק להגיב. סגרו את האפליקציה, הפעילו אותה מחדש ונסו שוב.',
  },
  'common.clear': { en: 'Clear', he: 'ניקוי' },
  'common.default': { en: 'Default', he: 'ברירת מחדל' },
  'common.dismiss': { en: 'Dismiss', he: 'הסרה' },
  'common.edited': { en: 'edited', he: 'בעריכה' },
  'common.english': { en: 'English', he: 'אנגלית' },
  'common.field': { en: 'field', he: 'שדה' },
  'common.fields': { en: 'fields', he: 'שדות' },
  'common.hebrew': { en: 'Hebrew', he: 'עברית' },
  'common.language': { en: 'Language', he: 'שפה' },
  'common.match': { en: 'match', he: 'תוצאה' },
  'common.matches': { en: 'matches', he: 'תוצאות' },
  'common.minutes': { en: '{{count}}m', he: '{{count}} דק׳' },
  'common.reload': { en: 'Reload', he: 'רענון' },
  'common.resetting': { en: 'Resetting...', he: 'מאפס…' },
  'common.saveChanges': { en: 'Save changes', he: 'שמירת שינויים' },
  'common.saving': { en: 'Saving...', he: 'שומר…' },
  'common.send': { en: 'Send', he: 'שליחה' },
  'common.stop': { en: 'Stop', he: 'עצירה' },
  'common.unsaved': { en: 'unsaved', he: 'לשמירה' },
  'common.useDefault': { en: 'Use default', he: 'ברירת מחדל' },
});
