import type { Language } from '../../../shared/languages';

export type TextPair = readonly [english: string, hebrew: string];

export const isHebrew = (language: Language): boolean => language === 'he';

/** The locale for counts and clock times. */
export const localeForLanguage = (language: Language): string =>
  isHebrew(language) ? 'he-IL' : 'en-US';

export const pickByLanguage = (language: Language, english: string, hebrew: string): string =>
  isHebrew(language) ? hebrew : english;

/** Turns a table of text pairs into a function that returns all texts of one language. */
export function bilingualStrings<Key extends string>(
  table: Record<Key, TextPair>,
): (language: Language) => Record<Key, string> {
  const column = (language: Language) =>
    Object.fromEntries(
      Object.entries<TextPair>(table).map(([key, pair]) => [
        key,
        pickByLanguage(language, ...pair),
      ]),
    ) as Record<Key, string>;
  const columns = { en: column('en'), he: column('he') };
  return (language) => columns[language];
}
