import type { Language } from '../../../shared/languages';

type Direction = 'ltr' | 'rtl';

export interface LanguageDefinition {
  code: Language;
  label: string;
  nativeLabel: string;
  fontFamily: string;
  /** The layout's direction: it never mirrors. */
  dir: Direction;
  /** The direction of running text. */
  textDir: Direction;
}

export const languageDefinitions: Readonly<Record<Language, LanguageDefinition>> = {
  en: {
    code: 'en',
    label: 'English',
    nativeLabel: 'English',
    fontFamily: "'Geist', -apple-system, system-ui, sans-serif",
    dir: 'ltr',
    textDir: 'ltr',
  },
  he: {
    code: 'he',
    label: 'Hebrew',
    nativeLabel: 'עברית',
    fontFamily: "'Noto Sans Hebrew', 'Geist', -apple-system, system-ui, sans-serif",
    dir: 'ltr',
    textDir: 'rtl',
  },
};

/** In display order. */
export const supportedLanguages = Object.values(languageDefinitions);

export function isSupportedLanguage(value: unknown): value is Language {
  return supportedLanguages.some(({ code }) => code === value);
}
