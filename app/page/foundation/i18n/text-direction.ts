/** Hebrew, Arabic and their presentation forms. */
const rightToLeftLetters = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/g;
/** Latin with its accented forms, Greek and Cyrillic. */
const leftToRightLetters = /[A-Za-z\u00c0-\u024f\u0370-\u052f]/g;

/** Names and figures in a sentence, as `createTranslate` isolates them. */
const isolatedValues = /[\u2067\u2068][^\u2069]*\u2069/g;

/**
 * Hebrew text is right-to-left even when it contains a ticker or a Latin name. An English sentence is
 * left-to-right, whatever the name in it.
 */
export function detectTextDirection(text: string): 'ltr' | 'rtl' {
  const sentence = text.replace(isolatedValues, '');
  const letters = /\p{L}/u.test(sentence) ? sentence : text;
  const rightToLeft = letters.match(rightToLeftLetters)?.length ?? 0;
  if (rightToLeft >= 2) return 'rtl';
  return rightToLeft === 1 && !letters.match(leftToRightLetters) ? 'rtl' : 'ltr';
}

/**
 * Makes Hebrew lines begin with a right-to-left mark. A dialog of the system, or `unicode-bidi: plaintext`,
 * takes the direction from a line's first letter, which may be a ticker's or hidden in an isolated value.
 */
export const markDirection = (text: string): string =>
  text
    .split('\n')
    .map((line) => (detectTextDirection(line) === 'rtl' ? `\u200f${line}` : line))
    .join('\n');
