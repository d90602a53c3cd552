import type { CopilotAlert } from '../../foundation/copilot';
import { formatOrderPrice, showDesktopNotification } from '../../trading';

/** On the desktop, with a tone when the notice was shown: the page tells it too. */
export async function notifyAlertFired(alert: CopilotAlert, playSound: () => void): Promise<void> {
  const { id, symbol, firedSummary, triggerSummary, firedPrice } = alert;
  const price = firedPrice === null ? '' : ` · Matched near ${formatOrderPrice(firedPrice)}`;
  const isShown = await showDesktopNotification({
    title: `${symbol} · Copilot alert fired`,
    body: `${firedSummary ?? triggerSummary}${price}`,
    tag: `copilot-alert-fired-${id}`,
    silent: true,
  });
  if (isShown) playSound();
}
