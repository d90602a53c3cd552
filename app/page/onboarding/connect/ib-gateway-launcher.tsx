import { AppWindow, Download } from 'lucide-react';
import { useState } from 'react';
import type { DesktopBridge } from '../../../shared/desktop-bridge';
import { requestErrorMessage } from '../../foundation/api';
import { useI18n } from '../../foundation/i18n';
import { openBrokerLink } from '../../foundation/onboarding';
import { Button, ResultLine } from '../../foundation/ui';
import { trackOnboardingAction } from '../track-action';

type Status = 'idle' | 'opening' | 'success' | 'unavailable' | 'hard_fail';

/**
 * Starts IB Gateway through the desktop app. Doesn't start a test, since the user has to sign in
 * first.
 */
export function IbGatewayLauncher() {
  const { t } = useI18n();
  const [{ status, error }, setLaunch] = useState({ status: 'idle' as Status, error: '' });
  const isOpening = status === 'opening';
  const message = {
    idle: null,
    opening: null,
    success: t('onboarding.connect.ib.openStarted'),
    unavailable: t('onboarding.connect.ib.openUnavailable'),
    hard_fail: error,
  }[status];

  function report(status: Status, error = ''): void {
    setLaunch({ status, error });
    trackOnboardingAction('open_ib_gateway', 'connect', { status });
  }

  async function open(): Promise<void> {
    const { nimbrelIBGateway } = window as Partial<DesktopBridge>;
    if (!nimbrelIBGateway) return report('unavailable');
    report('opening');
    try {
      await nimbrelIBGateway.open();
      report('success');
    } catch (failure) {
      report('hard_fail', requestErrorMessage(failure, t('onboarding.connect.ib.openFailed')));
    }
  }

  return (
    <div className="flex flex-wrap items-center gap-2.5">
      <Button
        tone="primary"
        icon={<AppWindow size={15} />}
        busy={isOpening}
        onClick={() => void open()}
      >
        {t(`onboarding.connect.ib.${isOpening ? 'openCtaBusy' : 'openCta'}`)}
      </Button>
      <Button icon={<Download size={15} />} onClick={() => openBrokerLink('ibGatewayDownload')}>
        {t('onboarding.connect.ib.downloadCta')}
      </Button>
      {message && <ResultLine result={status === 'success' ? 'passed' : 'failed'} text={message} />}
    </div>
  );
}
