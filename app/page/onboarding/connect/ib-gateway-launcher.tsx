import { AppWindow, Download } from 'lucide-react';
import { useState } from 'react';
import type { DesktopBridge } from '../../../shared/desktop-bridge';
import { requestErrorMessage } from '../../foundation/api';
import { useI18n } from '../../foundation/i18n';
import { openBrokerLink } from '../../foundation/onboarding';
import { Button, ResultLine } from '../../foundation/ui';
import { trackOnboardingAction } from '../track-action';

type Launch =
  | { status: 'idle' | 'opening' | 'success' | 'unavailable' }
  | { status: 'hard_fail'; error: string };

function LaunchResult({ launch }: { launch: Launch }) {
  const { t } = useI18n();
  if (launch.status === 'hard_fail') return <ResultLine result="failed" text={launch.error} />;
  if (launch.status === 'unavailable') {
    return <ResultLine result="failed" text={t('onboarding.connect.ib.openUnavailable')} />;
  }
  if (launch.status === 'success') {
    return <ResultLine result="passed" text={t('onboarding.connect.ib.openStarted')} />;
  }
  return null;
}

/**
 * Starts IB Gateway through the desktop app. Doesn't start a test, since the user has to sign in
 * first.
 */
export function IbGatewayLauncher() {
  const { t } = useI18n();
  const [launch, setLaunch] = useState<Launch>({ status: 'idle' });
  const isOpening = launch.status === 'opening';

  function report(next: Launch): void {
    setLaunch(next);
    trackOnboardingAction('open_ib_gateway', 'connect', { status: next.status });
  }

  async function open(): Promise<void> {
    const { nimbrelIBGateway } = window as Partial<DesktopBridge>;
    if (!nimbrelIBGateway) return report({ status: 'unavailable' });
    report({ status: 'opening' });
    try {
      await nimbrelIBGateway.open();
      report({ status: 'success' });
    } catch (failure) {
      const error = requestErrorMessage(failure, t('onboarding.connect.ib.openFailed'));
      report({ status: 'hard_fail', error });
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
      <LaunchResult launch={launch} />
    </div>
  );
}
