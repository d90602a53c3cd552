import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { translateStarter, type Translate } from '../../foundation/i18n';
import { formatSignalPrice, getSharedAudioContext, showDesktopNotification } from '../../trading';

/** The gain at the end of the beep: an exponential ramp can't reach zero. */
const SILENCE = 0.0001;

async function beep(): Promise<void> {
  const context = getSharedAudioContext();
  if (!context) return;
  if (context.state === 'suspended') {
    try {
      await context.resume();
    } catch {
      return;
    }
  }
  const start = context.currentTime;
  const tone = new OscillatorNode(context, { frequency: 880 });
  tone.frequency.setValueAtTime(660, start + 0.12);
  const level = new GainNode(context);
  level.gain
    .setValueAtTime(SILENCE, start)
    .exponentialRampToValueAtTime(0.08, start + 0.02)
    .exponentialRampToValueAtTime(SILENCE, start + 0.38);
  tone.connect(level).connect(context.destination);
  tone.start(start);
  tone.stop(start + 0.4);
}

function describe(signal: StrategySignal, t: Translate): string {
  const { side, action, kind, price, quantity, strategyName, reason } = signal;
  const direction = side ? t(`tradingOrders.side.${side}`) : (action ?? '');
  const parts = [
    `${direction} ${t(`strategySignals.${kind}`)}`.trim(),
    `${t('strategySignals.price')}: ${formatSignalPrice(price)}`,
    quantity != null && `${t('strategySignals.qty')}: ${quantity}`,
    strategyName && translateStarter(t, strategyName),
    reason,
  ];
  return parts.filter(Boolean).join(' · ');
}

/** Shows a desktop notification for each signal, and beeps once if any was shown. */
export async function notifyStrategySignals(
  signals: StrategySignal[],
  t: Translate,
): Promise<void> {
  const shown = await Promise.all(
    signals.map((signal) =>
      showDesktopNotification({
        title: `${signal.symbol || t('strategySignals.title')} · ${t('strategySignals.notificationTitle')}`,
        body: describe(signal, t),
        tag: `python-strategy-signal-${signal.id}`,
        silent: true,
      }),
    ),
  );
  if (shown.includes(true)) await beep();
}
