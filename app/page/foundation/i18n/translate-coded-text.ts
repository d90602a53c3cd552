import { writeValues, type CodedText } from '../../../shared/coded-texts';
import { isTextKey, type TextKey, type Translate } from './translate';

/** Writes a text of the server or a strategy in the user's language, if it has a code. */
export function translateCodedText(t: Translate, message: string | CodedText): string {
  if (typeof message === 'string') return message;
  const { text, code, values = {} } = message;
  if (code === undefined || !isTextKey(code)) return text;
  // The compiler can't match a code of runtime data with its values.
  const fill = t as (key: TextKey, values: Record<string, string | number>) => string;
  const words = writeValues(values, (one) => translateCodedText(t, one));
  return fill(code, words);
}
