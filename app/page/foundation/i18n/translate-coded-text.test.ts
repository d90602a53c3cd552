import { expect, it } from 'vitest';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import { createTranslate } from './translate';
import { translateCodedText } from './translate-coded-text';

const lost = codedText('MAY_HAVE_REACHED_BROKER', {
  reason: [codedText('EARLIER_ORDER_TOO_SLOW')],
});

it.each<[string, CodedText, RegExp]>([
  ['its values', codedText('SIMULATION_NO_ORDER', { id: 7 }), /^הפקודה 7 לא נמצאה בסימולציה\.$/],
  ['a text in another, without its full stop', lost, / דבר לא נשלח\u2069\. ייתכן/],
  ['a broker’s words as they are', { text: 'Halted.' }, /^Halted\.$/],
  ['a text of a newer server in English', { text: 'New.', code: 'NEW' }, /^New\.$/],
])('writes %s', (_, text, expected) => {
  expect(translateCodedText(createTranslate('he'), text)).toMatch(expected);
  expect(translateCodedText(createTranslate('en'), text)).toBe(text.text);
});
