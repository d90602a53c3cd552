import type { DesktopBridge } from '../../../shared/desktop-bridge';
import { requestErrorText } from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';
import { countUnsaved, type SettingsForm } from './store';

/** Undefined in a plain browser. */
export const getUpdater = () => (window as Partial<DesktopBridge>).nimbrelUpdater;

/**
 * Restarts the desktop app after confirmation. `restarting` isn't reset, since the page is about to
 * close.
 */
export async function offerRestart(form: SettingsForm, t: Translate): Promise<void> {
  const updater = getUpdater();
  if (!updater) return;
  const hasEdits = countUnsaved(form.get()) > 0;
  const question = t(hasEdits ? 'settings.restartUnsavedConfirm' : 'settings.restartConfirm');
  if (!window.confirm(question)) return;
  form.set({ restarting: true, errorMessage: null });
  try {
    await updater.restartApp();
  } catch (error) {
    const errorMessage = requestErrorText(error, 'Failed to restart the app.');
    form.set({ restarting: false, errorMessage });
  }
}
