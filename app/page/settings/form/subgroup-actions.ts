/*
 * Runs two actions of the settings page: opening the X login and resetting the simulation account.
 * Both report through the form's messages and turn a rejected request into an error message
 * instead of throwing.
 */
import { apiHttp, openXLoginForNewsCatalyst, requestErrorText } from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';
import { writeSettings } from './load-and-save';
import { countUnsaved, noMessages, type SettingsForm } from './store';

/** Saves pending edits first, since the login uses the saved accounts. */
export async function openXLogin(form: SettingsForm, t: Translate): Promise<void> {
  // Set before the first await, so the message is visible while the login is pending.
  form.set({ successMessage: t('settings.xLoginMessage'), errorMessage: null });
  try {
    // If saving fails, the catch below reports it and the login isn't opened.
    if (countUnsaved(form.get()) > 0) await writeSettings(form);
    const { message } = await openXLoginForNewsCatalyst();
    form.set({ successMessage: message || t('settings.xLoginSuccess') });
  } catch (error) {
    const errorMessage = requestErrorText(error, 'Failed to open X login.');
    // Removes the message set at the start, which would otherwise stay next to the error.
    form.set({ successMessage: null, errorMessage });
  }
}

/** Resets to the saved starting cash, not to an unsaved edit. */
export async function resetSimulationAccount(form: SettingsForm, t: Translate): Promise<void> {
  if (!window.confirm(t('settings.simResetConfirm'))) return;
  // Comes after the confirmation, so cancelling leaves the messages and the account as they were.
  form.set(noMessages);
  try {
    const { epochId } = await apiHttp.post<{ epochId?: string }>('/api/simulation-broker/reset', {
      reason: 'settings_reset',
    });
    // Without an epoch id in the reply, the text gets the word 'created' in its place.
    form.set({ successMessage: t('settings.simResetMessage', { epoch: epochId || 'created' }) });
  } catch (error) {
    form.set({ errorMessage: requestErrorText(error, 'Failed to reset simulation account.') });
  }
}
