export { BidiText } from './bidi-text';
export { I18nProvider, useI18n } from './i18n-provider';
export { supportedLanguages, type Language } from './languages';
export { isTextKey, type TextKey, type Translate } from './translate';
