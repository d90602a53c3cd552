import type { Entry, PlaceholderIn } from './define-texts';
import type { Language } from './languages';
import { texts } from './texts';

type Texts = typeof texts;

export type TextKey = keyof Texts;

type EnglishText<Key extends TextKey> = Texts[Key] extends { en: infer Text }
  ? Text & string
  : Texts[Key] & string;

type Value = string | number | null | undefined;

type Values<Names extends string> = [Names] extends [never]
  ? []
  : [values: Readonly<Record<Names, Value>>];

export type Translate = <Key extends TextKey>(
  key: Key,
  ...values: Values<PlaceholderIn<EnglishText<Key>>>
) => string;

const entries: Readonly<Record<string, Entry>> = texts;

/**
 * Whether a text exists for a key built from runtime data. Write such a key `as const`, so that its
 * pattern is known: const key = `settings.field.${name}.label` as const.
 */
export function isTextKey<Key extends string>(key: Key): key is Key & TextKey {
  return Object.hasOwn(texts, key);
}

function fill(text: string, values: Partial<Record<string, Value>>): string {
  return text.replace(
    /\{\{(\w+)(?:\|([^|}]*)\|([^|}]*))?\}\}/g,
    (_, name: string, singular?: string, plural?: string) => {
      const value = values[name];
      return String(
        (singular === undefined ? value : String(value) === '1' ? singular : plural) ?? '',
      );
    },
  );
}

/** An unknown key, built from unexpected data, is returned unchanged. */
export function createTranslate(language: Language): Translate {
  return (key, ...[values]) => {
    const entry = Object.hasOwn(entries, key) ? entries[key]! : key;
    const text = typeof entry === 'string' ? entry : entry[language];
    return values ? fill(text, values) : text;
  };
}
