import { SETTINGS_UNREADABLE, type SettingsPayload } from '../../../shared/settings';
import { isAutomatic } from '../../../shared/strategy-rules';
import {
  aiProviderConfigApi,
  fetchClientStrategies,
  getSettings,
  putSettings,
  requestErrorText,
  tradingApi,
} from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';
import { refreshWorkspaceStatus } from '../../foundation/layout';
import type { SettingValues } from '../types';
import { readAccountChoice } from './account-choice';
import { getUpdater, offerRestart } from './restart';
import { countUnsaved, noMessages, type SettingsForm } from './store';
import { readValues, valuesToSave } from './values';

/** The form works without models, version and statuses, so failing to load them shows no error. */
const ignoreError = () => {};

/** Keeps edits made since `before`, while the request was pending. */
function showPayload(form: SettingsForm, { fields }: SettingsPayload, before: SettingValues): void {
  form.set(({ values }) => {
    const typed = Object.entries(values).filter(
      ([key, text]) => key in before && text !== before[key],
    );
    return { fields, values: { ...readValues(fields), ...Object.fromEntries(typed) } };
  });
}

/** Discards unsaved edits, unless it fails. */
export async function loadSettings(form: SettingsForm): Promise<void> {
  const { values } = form.get();
  form.set({ loading: true, isUnreadable: false, errorMessage: null });
  try {
    showPayload(form, await getSettings(), values);
  } catch (error) {
    const errorMessage = requestErrorText(error, 'Failed to load settings.');
    form.set({ errorMessage, isUnreadable: errorMessage.code === SETTINGS_UNREADABLE });
  }
  form.set({ loading: false });
}

export function refreshBrokerStatuses(form: SettingsForm): void {
  tradingApi.getBrokerStatus().then(({ providers }) => {
    form.set({ brokerStatuses: Object.fromEntries(providers.map((one) => [one.id, one])) });
  }, ignoreError);
}

/** Loads all data of the page. */
export function openSettingsForm(form: SettingsForm): void {
  void loadSettings(form);
  refreshBrokerStatuses(form);
  aiProviderConfigApi
    .getProviderConfig()
    .then((providerConfig) => form.set({ providerConfig }), ignoreError);
  getUpdater()
    ?.getAppVersion()
    .then((appVersion) => form.set({ appVersion }), ignoreError);
}

/** After another account was chosen, strategies may trade there by themselves. */
function nameAutomaticStrategies(form: SettingsForm): void {
  fetchClientStrategies().then(
    (strategies) => {
      const names = strategies.filter(isAutomatic).map(({ id, name }) => name || id);
      form.set({ automaticStrategies: names });
    },
    (error: unknown) =>
      form.set({ errorMessage: requestErrorText(error, 'Failed to load strategies.') }),
  );
}

/**
 * Saves the form, and shows the values as normalized by the server. Returns whether some take
 * effect at the next start only. Throws if the server rejects them.
 */
export async function writeSettings(form: SettingsForm): Promise<boolean> {
  const account = readAccountChoice(form.get().fields);
  // A save replaces all settings, and another window may have changed some.
  showPayload(form, await getSettings(), readValues(form.get().fields));
  const { fields, values } = form.get();
  const payload = await putSettings(valuesToSave(fields, values));
  showPayload(form, payload, values);
  refreshWorkspaceStatus();
  if (readAccountChoice(payload.fields) !== account) nameAutomaticStrategies(form);
  return payload.restartRequired;
}

/** `confirm` blocks rendering, so the page must show the saved state first. */
function afterNextPaint(run: () => void): void {
  requestAnimationFrame(() => setTimeout(run));
}

export async function saveSettings(form: SettingsForm, t: Translate): Promise<void> {
  form.set({ saving: true, ...noMessages });
  try {
    const restartRequired = await writeSettings(form);
    form.set({ successMessage: t(restartRequired ? 'settings.savedMessage' : 'settings.saved') });
    refreshBrokerStatuses(form);
    if (restartRequired)
      afterNextPaint(() => {
        // The user may have made new edits meanwhile.
        if (countUnsaved(form.get()) === 0) void offerRestart(form, t);
      });
  } catch (error) {
    form.set({ errorMessage: requestErrorText(error, 'Failed to save settings.') });
  }
  form.set({ saving: false });
}
