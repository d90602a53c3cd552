import { fillText, type Entry, type ValuesOf } from '../../../shared/define-texts';
import type { Language } from '../../../shared/languages';
import { detectTextDirection } from './text-direction';
import { texts } from './texts';

type Texts = typeof texts;

export type TextKey = keyof Texts;

type EnglishText<Key extends TextKey> = Texts[Key] extends { en: infer Text }
  ? Text & string
  : Texts[Key] & string;

type Value = string | number | null | undefined;

export type Translate = <Key extends TextKey>(
  key: Key,
  ...values: ValuesOf<EnglishText<Key>, Value>
) => string;

const entries: Readonly<Record<string, Entry>> = texts;

/**
 * Whether a text exists for a key built from runtime data. Write such a key `as const`, so that its
 * pattern is known: const key = `settings.field.${name}.label` as const.
 */
export function isTextKey<Key extends string>(key: Key): key is Key & TextKey {
  return Object.hasOwn(texts, key);
}

const isolateHebrew = (value: string): string =>
  detectTextDirection(value) === 'rtl' ? `\u2067${value}\u2069` : value;

/**
 * Keeps a name or figure such as "Dip (2)" or "-$5" together in the Hebrew around it. A plain number
 * must join what stands beside it, such as a percent sign. Hebrew may begin with a ticker.
 */
function isolate(value: string): string {
  if (/^[\d.,]*$/.test(value)) return value;
  const isolated = isolateHebrew(value);
  return isolated === value ? `\u2068${value}\u2069` : isolated;
}

/** An unknown key, built from unexpected data, is returned unchanged. */
export function createTranslate(language: Language): Translate {
  return (key, ...[values]) => {
    const entry = Object.hasOwn(entries, key) ? entries[key]! : key;
    const text = typeof entry === 'string' ? entry : entry[language];
    return values ? fillText(text, values, language === 'he' ? isolate : isolateHebrew) : text;
  };
}
