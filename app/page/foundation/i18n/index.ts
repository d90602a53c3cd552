export { BidiText } from './bidi-text';
export { bilingualStrings, isHebrew, localeForLanguage, pickByLanguage } from './bilingual';
export { I18nProvider, useI18n } from './i18n-provider';
export type { Language } from '../../../shared/languages';
export { supportedLanguages } from './languages';
export { texts } from './texts';
export { detectTextDirection } from './text-direction';
export { translateCodedText } from './translate-coded-text';
export { isTextKey, type TextKey, type Translate } from './translate';
