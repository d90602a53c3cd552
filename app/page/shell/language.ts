/*
 * Keeps the chosen language in one module variable, shared by every component that calls
 * `useLanguage`, and mirrors it to the page's attributes and font. The first value is read from
 * storage as the module loads; anything but `he`, or storage that throws, gives English.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { shellTexts, type Language } from './texts';

const storageKey = 'app_language';
const fonts = {
  en: "'Geist', -apple-system, system-ui, sans-serif",
  he: "'Noto Sans Hebrew', 'Geist', -apple-system, system-ui, sans-serif",
};

function readLanguage(): Language {
  try {
    return localStorage.getItem(storageKey) === 'he' ? 'he' : 'en';
  } catch {
    return 'en';
  }
}

let current = readLanguage();
const listeners = new Set<() => void>();

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The chosen language, kept in the browser. The layout stays left-to-right; only texts turn. */
export function useLanguage() {
  const language = useSyncExternalStore(subscribe, () => current);

  useEffect(() => {
    const page = document.documentElement;
    page.lang = language;
    page.dataset['appTextDirection'] = language === 'he' ? 'rtl' : 'ltr';
    page.style.setProperty('--app-font-family', fonts[language]);
  }, [language]);

  // `current` has to change before the listeners run, because React then reads it as the new
  // snapshot. Storage comes last, so a failed write can't hold up the switch.
  function choose(chosen: Language) {
    current = chosen;
    listeners.forEach((listener) => listener());
    try {
      localStorage.setItem(storageKey, chosen);
    } catch {
      // Without storage the choice lasts as long as the page.
    }
  }

  return { language, choose, texts: shellTexts[language] };
}
