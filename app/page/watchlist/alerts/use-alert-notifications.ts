import { useMemo, useState } from 'react';
import { createLogger } from '../../foundation/logger';
import { playAlertTone, type AlertTone } from './play-tone';

const NOTICE_MS = 5_000;

const logger = createLogger('WatchList');

export interface AlertNotificationOptions {
  audioEnabled: boolean;
  browserNotificationsEnabled: boolean;
}

interface ConfirmedSignal {
  side: string;
  entry: number;
  stop: number;
  tp1: number;
  riskRewardRatio: number;
}

const readPermission = () => ('Notification' in window ? Notification.permission : 'default');
const dollars = (price: number) => `$${price.toFixed(2)}`;

/** Shows nothing while the window has focus. Silent, since the page plays its own tone. */
function showNotice(title: string, body: string, tag: string): void {
  if (readPermission() !== 'granted' || (!document.hidden && document.hasFocus())) return;
  try {
    const notice = new Notification(title, { body, tag, icon: '/favicon.ico', silent: true });
    setTimeout(() => notice.close(), NOTICE_MS);
  } catch (error) {
    logger.error('Error showing notification:', error);
  }
}

function createNotifier({ audioEnabled, browserNotificationsEnabled }: AlertNotificationOptions) {
  /** Returns whether the tone plays. */
  async function playAlertSound(kind: AlertTone = 'confirmed'): Promise<boolean> {
    return audioEnabled && playAlertTone(kind);
  }
  function showBrowserNotification(title: string, body: string, tag = 'nimbrel'): void {
    if (browserNotificationsEnabled) showNotice(title, body, tag);
  }
  return {
    playAlertSound,
    showBrowserNotification,
    notifyCandidate: (symbol: string, setupName: string, price: number) => {
      void playAlertSound('candidate');
      const body = `Sweep detected at ${dollars(price)}. Waiting for confirmation...`;
      showBrowserNotification(`${symbol} - ${setupName} Candidate`, body, `candidate-${symbol}`);
    },
    notifyConfirmed: (symbol: string, signal: ConfirmedSignal) => {
      const { side, entry, stop, tp1, riskRewardRatio } = signal;
      void playAlertSound();
      const levels = `Entry: ${dollars(entry)} | Stop: ${dollars(stop)} | TP1: ${dollars(tp1)}`;
      const body = `${levels} | R:R ${riskRewardRatio.toFixed(1)}`;
      showBrowserNotification(`${symbol} - ${side} SIGNAL`, body, `signal-${symbol}`);
    },
    testNotifications: () => {
      void playAlertSound();
      showBrowserNotification('Test Notification', 'Nimbrel notifications are working!', 'test');
    },
  };
}

/** Alert tones and browser notifications. The notify functions change only with the options. */
export function useAlertNotifications(options: AlertNotificationOptions) {
  const { audioEnabled, browserNotificationsEnabled } = options;
  const [browserPermission, setBrowserPermission] = useState(readPermission);
  const notifier = useMemo(
    () => createNotifier({ audioEnabled, browserNotificationsEnabled }),
    [audioEnabled, browserNotificationsEnabled],
  );

  async function requestBrowserPermission(): Promise<boolean> {
    if (!('Notification' in window)) {
      logger.warn('Browser notifications not supported');
      return false;
    }
    try {
      const permission = await Notification.requestPermission();
      setBrowserPermission(permission);
      return permission === 'granted';
    } catch (error) {
      logger.error('Error requesting notification permission:', error);
      return false;
    }
  }

  return { ...notifier, browserPermission, requestBrowserPermission };
}
