import type { CopilotAlert } from '../../foundation/copilot';
import { formatOrderPrice, showDesktopNotification } from '../../trading';

/** Plays the alert tone, and shows a desktop notification unless the app has focus. */
export function notifyAlertFired(alert: CopilotAlert, playSound: () => void): void {
  const { id, symbol, firedSummary, triggerSummary, firedPrice } = alert;
  const price = firedPrice === null ? '' : ` · Matched near ${formatOrderPrice(firedPrice)}`;
  playSound();
  void showDesktopNotification({
    title: `${symbol} · Copilot alert fired`,
    body: `${firedSummary ?? triggerSummary}${price}`,
    tag: `copilot-alert-fired-${id}`,
    silent: true,
  });
}
