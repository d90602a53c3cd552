import { ArrowDownToLine } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { DesktopBridge, PendingUpdate } from '../../../shared/desktop-bridge';
import { followDesktop } from '../follow-desktop';
import { useI18n } from '../i18n';
import { createLogger } from '../logger';
import { trackEvent, type TelemetryParams } from '../telemetry';
import { Button } from '../ui';

function trackRestart(status: TelemetryParams['status']): void {
  trackEvent('update_action', { feature: 'updater', action: 'restart_install', status });
}

/** Restarts the desktop app to install a downloaded update. */
export function UpdateReadyButton() {
  const { t } = useI18n();
  const [update, setUpdate] = useState<PendingUpdate | null>(null);
  const [restarting, setRestarting] = useState(false);
  const { nimbrelUpdater } = window as Partial<DesktopBridge>;

  useEffect(() => {
    if (!nimbrelUpdater) return;
    const { getPendingUpdate, onUpdateReady } = nimbrelUpdater;
    return followDesktop(getPendingUpdate, onUpdateReady, setUpdate);
  }, [nimbrelUpdater]);

  if (!nimbrelUpdater || !update) return null;

  async function restart() {
    trackRestart('started');
    setRestarting(true);
    try {
      await nimbrelUpdater?.restartAndInstall();
      // The app is quitting, so the button stays busy.
    } catch (error) {
      createLogger('Updater').warn('Failed to restart into the update:', error);
      trackRestart('error');
      setRestarting(false);
    }
  }

  const { version } = update;
  const label = version ? t('layout.updateReadyDetail', { version }) : t('layout.restartToInstall');
  return (
    <Button
      size="small"
      aria-label={label}
      title={label}
      busy={restarting}
      icon={<ArrowDownToLine size={14} />}
      onClick={() => void restart()}
      className="h-7 border-accent/30! bg-accent/12! text-accent! hover:bg-accent/20!"
    >
      <span className="max-sm:hidden">
        {t(restarting ? 'layout.restarting' : 'layout.updateReady')}
      </span>
    </Button>
  );
}
