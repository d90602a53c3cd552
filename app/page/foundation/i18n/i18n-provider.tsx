import {
  createContext,
  use,
  useCallback,
  useLayoutEffect,
  useMemo,
  useState,
  type ReactNode,
} from 'react';
import type { Language } from '../../../shared/languages';
import { readStoredText, writeStoredText } from '../store';
import { isSupportedLanguage, languageDefinitions, type LanguageDefinition } from './languages';
import { createTranslate, type Translate } from './translate';

const storageKey = 'app_language';

interface I18n {
  language: Language;
  dir: LanguageDefinition['dir'];
  textDir: LanguageDefinition['textDir'];
  /** Ignores a code that isn't supported. */
  setLanguage: (code: string) => void;
  /** Stays the same function until the language changes. */
  t: Translate;
}

const I18nContext = createContext<I18n | null>(null);

function storedLanguage(): Language {
  const stored = readStoredText(storageKey);
  return isSupportedLanguage(stored) ? stored : 'en';
}

export function I18nProvider({ children }: { children: ReactNode }) {
  const [language, setCurrent] = useState<Language>(storedLanguage);

  const setLanguage = useCallback((code: string) => {
    if (!isSupportedLanguage(code)) return;
    setCurrent(code);
    writeStoredText(storageKey, code);
  }, []);

  // Before anything is painted, so that no text shows up in the wrong font or direction.
  useLayoutEffect(() => {
    const { code, dir, textDir, fontFamily } = languageDefinitions[language];
    const page = document.documentElement;
    page.lang = code;
    page.dir = dir;
    page.dataset['appLanguage'] = code;
    page.dataset['appTextDirection'] = textDir;
    page.style.setProperty('--app-font-family', fontFamily);
  }, [language]);

  const i18n = useMemo(() => {
    const { dir, textDir } = languageDefinitions[language];
    return { language, dir, textDir, setLanguage, t: createTranslate(language) };
  }, [language, setLanguage]);

  return <I18nContext value={i18n}>{children}</I18nContext>;
}

export function useI18n(): I18n {
  const i18n = use(I18nContext);
  if (!i18n) throw new Error('useI18n must be used inside I18nProvider.');
  return i18n;
}
