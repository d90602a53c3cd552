import type { CopilotAlert } from '../../foundation/copilot';
import type { Translate } from '../../foundation/i18n';
import { formatOrderPrice, showDesktopNotification } from '../../trading';

/** Plays the alert tone, and shows a desktop notification unless the app has focus. */
export function notifyAlertFired(alert: CopilotAlert, playSound: () => void, t: Translate): void {
  const { id, symbol, firedSummary, triggerSummary, firedPrice } = alert;
  const summary = firedSummary ?? triggerSummary;
  playSound();
  void showDesktopNotification({
    title: `${symbol} · ${t('copilot.alert.notificationTitle')}`,
    body:
      firedPrice === null
        ? summary
        : `${summary} · ${t('copilot.alert.matchedNear', { price: formatOrderPrice(firedPrice) })}`,
    tag: `copilot-alert-fired-${id}`,
    silent: true,
  });
}
