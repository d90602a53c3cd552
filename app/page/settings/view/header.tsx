import { Check, Power, RefreshCw, Settings } from 'lucide-react';
import { supportedLanguages, translateCodedText, useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Badge, Button, Notice, ResultLine, SelectField } from '../../foundation/ui';
import { loadSettings, saveSettings } from '../form/load-and-save';
import { getUpdater, offerRestart } from '../form/restart';
import { countUnsaved, type SettingsForm } from '../form/store';

const languageOptions = supportedLanguages.map(({ code, nativeLabel }) => ({
  value: code,
  label: nativeLabel,
}));

function HeaderActions({ form }: { form: SettingsForm }) {
  const { t, language, setLanguage } = useI18n();
  const { loading, saving, restarting } = useStore(form);
  const unsaved = useStore(form, countUnsaved);
  return (
    <div className="flex flex-wrap items-center gap-2">
      <SelectField
        label={t('settings.languageLabel')}
        labelHidden
        title={t('settings.languageLabel')}
        value={language}
        options={languageOptions}
        onChange={setLanguage}
        className="w-24"
      />
      {unsaved > 0 && <Badge tone="warn">{`${unsaved} ${t('common.unsaved')}`}</Badge>}
      <Button
        icon={<RefreshCw size={14} />}
        busy={loading}
        disabled={saving}
        onClick={() => void loadSettings(form)}
      >
        {t('common.reload')}
      </Button>
      {getUpdater() && (
        <Button
          icon={<Power size={14} />}
          title={t('settings.restartHint')}
          busy={restarting}
          disabled={saving}
          onClick={() => void offerRestart(form, t)}
          className="text-warn!"
        >
          {t(restarting ? 'settings.restarting' : 'settings.restartApp')}
        </Button>
      )}
      <Button
        tone="primary"
        icon={<Check size={14} />}
        busy={saving}
        disabled={loading || unsaved === 0}
        onClick={() => void saveSettings(form, t)}
      >
        {t(saving ? 'common.saving' : 'common.saveChanges')}
      </Button>
    </div>
  );
}

/** Sticky, so that "Save changes" and the banners are always visible. */
export function SettingsHeader({ form }: { form: SettingsForm }) {
  const { t } = useI18n();
  const { appVersion, successMessage, errorMessage, automaticStrategies } = useStore(form);
  return (
    <header className="border-b border-line px-6 py-3.5">
      <div className="mx-auto max-w-7xl space-y-3">
        <div className="flex flex-wrap items-center gap-3">
          <Settings size={20} className="shrink-0 text-muted" />
          <div className="min-w-48 flex-1">
            <div className="flex items-center gap-2">
              <h1 className="text-xl font-semibold">{t('settings.title')}</h1>
              {appVersion && (
                <span title={t('settings.version')} className="flex">
                  <Badge>{`v${appVersion}`}</Badge>
                </span>
              )}
            </div>
            <p className="text-sm text-muted">{t('settings.headerSubtitle')}</p>
          </div>
          <HeaderActions form={form} />
        </div>
        {successMessage && <ResultLine result="passed" text={successMessage} isBoxed />}
        {automaticStrategies.length > 0 && (
          <Notice tone="warn">
            {t('settings.automaticStrategies', { strategies: automaticStrategies.join(', ') })}
          </Notice>
        )}
        {errorMessage && (
          <ResultLine result="failed" text={translateCodedText(t, errorMessage)} isBoxed />
        )}
      </div>
    </header>
  );
}
