/*
 * Holds a few texts in English and Hebrew and picks the set for the current language.
 */
import { useI18n, type Language } from '../foundation/i18n';

const english = {
  coming: 'This screen is not part of this version yet.',
  newYork: 'New York',
  until: 'until',
  opens: 'opens',
};

/**
 * Typed after the English set, so a text missing here fails the type check.
 */
const hebrew: typeof english = {
  coming: 'המסך הזה עדיין אינו חלק מגרסה זו.',
  newYork: 'ניו יורק',
  until: 'עד',
  opens: 'נפתח',
};

const texts: Record<Language, typeof english> = { en: english, he: hebrew };

/** What only the places of screens to come say. */
export const useShellTexts = () => texts[useI18n().language];
