import { fillText, type ValuesOf } from '../define-texts';
import { codedTexts } from './texts';

type Texts = typeof codedTexts;
export type TextCode = keyof Texts;

/**
 * A text for the user that leaves its program, or is stored. It is in English, for logs; with its code
 * and values, the page writes it in the user's language. Others' words, such as a broker's, have no code.
 */
export interface CodedText {
  text: string;
  code?: string;
  values?: TextValues;
}

/** Several texts become a list with commas. */
export type TextValue = string | number | readonly CodedText[];
export type TextValues = Readonly<Record<string, TextValue>>;

export function writeValues(
  values: TextValues,
  write: (text: CodedText) => string,
): Record<string, string | number> {
  const written = Object.entries(values).map(([name, value]) => {
    if (typeof value !== 'object') return [name, value] as const;
    // It becomes a part of another sentence.
    return [name, value.map((one) => write(one).replace(/\.$/, '')).join(', ')] as const;
  });
  return Object.fromEntries(written);
}

export const isTextCode = (text: string): text is TextCode => Object.hasOwn(codedTexts, text);

/** For a code and values that come from another program. */
export function fillCodedText(code: TextCode, values?: TextValues): CodedText {
  const { en } = codedTexts[code];
  if (!values) return { text: en, code };
  const words = writeValues(values, ({ text }) => text);
  return { text: fillText(en, words), code, values };
}

export function codedText<Code extends TextCode>(
  code: Code,
  ...[values]: ValuesOf<Texts[Code]['en'], TextValue>
): CodedText {
  return fillCodedText(code, values);
}

/** Others' sentences may lack their full stop. */
export const joinSentences = (sentences: readonly string[]) =>
  sentences
    .map((sentence, index) =>
      index < sentences.length - 1 && !/[.!?]$/.test(sentence) ? `${sentence}.` : sentence,
    )
    .join(' ');
