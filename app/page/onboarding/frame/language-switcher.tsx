import { Languages } from 'lucide-react';
import { supportedLanguages, useI18n } from '../../foundation/i18n';
import { classNames } from '../../foundation/ui';

/** The header shows the label only in a wide window. */
export function LanguageSwitcher({ labelClassName }: { labelClassName?: string }) {
  const { t, language, setLanguage } = useI18n();
  const label = t('onboarding.languageLabel');
  return (
    <div className="flex h-9 items-center rounded-full border border-line-strong bg-card p-1">
      <span
        className={classNames('flex items-center gap-1.5 px-2 text-sm text-muted', labelClassName)}
      >
        <Languages size={14} />
        {label}
      </span>
      <div role="radiogroup" aria-label={label} className="flex">
        {supportedLanguages.map(({ code, nativeLabel }) => (
          <button
            key={code}
            type="button"
            role="radio"
            lang={code}
            aria-checked={code === language}
            onClick={() => setLanguage(code)}
            className="h-7 rounded-full px-3 text-sm font-medium text-soft transition-colors hover:text-ink aria-checked:bg-accent/14 aria-checked:text-accent"
          >
            {code === 'en' ? 'EN' : nativeLabel}
          </button>
        ))}
      </div>
    </div>
  );
}
