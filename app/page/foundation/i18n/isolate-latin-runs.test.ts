import { expect, it } from 'vitest';
import { isolateLatinRuns } from './isolate-latin-runs';

// [ and ] represent the Unicode isolate characters.
it.each([
  ['חברו את Alpaca או את IB Gateway דרך TWS', 'חברו את [Alpaca] או את [IB Gateway] דרך [TWS]'],
  ['מחובר ל-Alpaca (Paper) עכשיו', 'מחובר ל-[Alpaca (Paper)] עכשיו'],
  ['פתחו את התוכנה (TWS). פעלה?', 'פתחו את התוכנה ([TWS]). פעלה?'],
  ['התחברו קודם ל-IB Gateway.', 'התחברו קודם ל-[IB Gateway].'],
  ['הפעלתם את TWS?', 'הפעלתם את [TWS]?'],
  ['קנייה ב-$184.50, הפסד -$12.00', 'קנייה ב-[$184.50], הפסד [-$12.00]'],
  ['השינוי (+2.5%) מאז הפתיחה', 'השינוי ([+2.5%]) מאז הפתיחה'],
  ['פקודה PYSTRAT-sig_17_ab נשלחה', 'פקודה [PYSTRAT-sig_17_ab] נשלחה'],
  ['מתוך IB_PORT בקובץ .env או', 'מתוך [IB_PORT] בקובץ [.env] או'],
  ['Alpaca (לא מחובר', '[Alpaca] (לא מחובר'],
  ['אין כאן דבר - רק עברית.', 'אין כאן דבר - רק עברית.'],
])('isolates the Latin runs of "%s", without the surrounding punctuation', (text, expected) => {
  const marked = isolateLatinRuns(text).replaceAll('\u2066', '[').replaceAll('\u2069', ']');
  expect(marked).toBe(expected);
});
