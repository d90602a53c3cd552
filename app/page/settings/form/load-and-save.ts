import { SETTINGS_UNREADABLE, type SettingsPayload } from '../../../shared/settings';
import {
  aiProviderConfigApi,
  ApiRequestError,
  getSettings,
  putSettings,
  requestErrorMessage,
  tradingApi,
} from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';
import { refreshWorkspaceStatus } from '../../foundation/layout';
import type { SettingValues } from '../types';
import { getUpdater, offerRestart } from './restart';
import { countUnsaved, noMessages, type SettingsForm } from './store';
import { readValues, valuesToSave } from './values';

/** The form works without models, version and statuses, so failing to read them shows no error. */
const goOnWithout = () => {};

/** Keeps what was typed since `before`, while the reply was on its way. */
function showPayload(form: SettingsForm, { fields }: SettingsPayload, before: SettingValues): void {
  form.set(({ values }) => {
    const typed = Object.entries(values).filter(
      ([key, text]) => key in before && text !== before[key],
    );
    return { fields, values: { ...readValues(fields), ...Object.fromEntries(typed) } };
  });
}

/** Drops unsaved edits, unless it fails. */
export async function loadSettings(form: SettingsForm): Promise<void> {
  const { values } = form.get();
  form.set({ loading: true, isUnreadable: false, errorMessage: null });
  try {
    showPayload(form, await getSettings(), values);
  } catch (error) {
    const { code } = (error instanceof ApiRequestError ? error.body : {}) as { code?: string };
    form.set({
      isUnreadable: code === SETTINGS_UNREADABLE,
      errorMessage: requestErrorMessage(error, 'Failed to load settings.'),
    });
  }
  form.set({ loading: false });
}

export function refreshBrokerStatuses(form: SettingsForm): void {
  tradingApi.getBrokerStatus().then(({ providers }) => {
    form.set({ brokerStatuses: Object.fromEntries(providers.map((one) => [one.id, one])) });
  }, goOnWithout);
}

/** Reads all that the page shows. */
export function openSettingsForm(form: SettingsForm): void {
  void loadSettings(form);
  refreshBrokerStatuses(form);
  aiProviderConfigApi
    .getProviderConfig()
    .then((providerConfig) => form.set({ providerConfig }), goOnWithout);
  getUpdater()
    ?.getAppVersion()
    .then((appVersion) => form.set({ appVersion }), goOnWithout);
}

/** Saves the form and shows the values as the server normalized them. Throws when it refuses. */
export async function writeSettings(form: SettingsForm): Promise<void> {
  const { fields, values } = form.get();
  showPayload(form, await putSettings(valuesToSave(fields, values)), values);
  refreshWorkspaceStatus();
}

/** The question blocks the page, which must first show that it has saved. */
function afterNextPaint(run: () => void): void {
  requestAnimationFrame(() => setTimeout(run));
}

export async function saveSettings(form: SettingsForm, t: Translate): Promise<void> {
  form.set({ saving: true, ...noMessages });
  try {
    await writeSettings(form);
    form.set({ successMessage: t('settings.savedMessage') });
    refreshBrokerStatuses(form);
    afterNextPaint(() => {
      // The user may be editing on.
      if (countUnsaved(form.get()) === 0) void offerRestart(form, t);
    });
  } catch (error) {
    form.set({ errorMessage: requestErrorMessage(error, 'Failed to save settings.') });
  }
  form.set({ saving: false });
}
