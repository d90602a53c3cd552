/** The languages of the page, and of what agents write. */
export type Language = 'en' | 'he';

/** As prompts call them. */
export const LANGUAGE_NAMES: Record<Language, string> = { en: 'English', he: 'Hebrew' };
