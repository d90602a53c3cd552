import { useEffect, useEffectEvent } from 'react';
import { useI18n } from '../../foundation/i18n';
import {
  IbAccountBadge,
  useOnboardingState,
  type IbConnectionState,
} from '../../foundation/onboarding';
import { Button, ResultLine } from '../../foundation/ui';
import { cancelConnectionTest, runIbConnectionTest } from './connection-tests';
import { IbAdvancedSettings } from './ib-advanced-settings';
import { IbGatewayLauncher } from './ib-gateway-launcher';
import { IbStepCard } from './ib-step-card';

function IbStatusBox({ status, error, details, sample, isReadOnly }: IbConnectionState) {
  const { t } = useI18n();
  if (status === 'verifying') {
    return <ResultLine isBoxed result="running" text={t('onboarding.connect.statusVerifying')} />;
  }
  if (status === 'hard_fail') {
    const text = error || t('onboarding.connect.ib.notReady');
    return <ResultLine isBoxed result="failed" text={text} detail={details} />;
  }
  if (status === 'ok') {
    return (
      <ResultLine
        isBoxed
        result={isReadOnly ? 'failed' : 'passed'}
        text={t(isReadOnly ? 'IB_READ_ONLY' : 'onboarding.connect.ib.successTitle')}
        detail={isReadOnly ? undefined : t('onboarding.connect.continueHint')}
      >
        <IbAccountBadge sample={sample} />
      </ResultLine>
    );
  }
  return <ResultLine isBoxed result="waiting" text={t('onboarding.connect.ib.step3Body')} />;
}

export function IbConnectPanel() {
  const { t } = useI18n();
  const { connection } = useOnboardingState().ib;
  const { status, isReadOnly } = connection;
  const isConnected = status === 'ok' && !isReadOnly;
  const isTesting = status === 'verifying';
  const idleAction = status === 'idle' ? 'testCta' : 'retryCta';

  const testOnEntry = useEffectEvent(() => runIbConnectionTest(t));
  useEffect(() => {
    void testOnEntry();
    return cancelConnectionTest;
  }, []);

  return (
    <ol className="w-full rounded-lg border border-line-strong bg-card p-5 pb-3 text-start">
      <IbStepCard
        index={1}
        state={isConnected ? 'done' : 'active'}
        title={t('onboarding.connect.ib.step1Title')}
        body={t('onboarding.connect.ib.step1Body')}
      >
        <IbGatewayLauncher />
      </IbStepCard>
      <IbStepCard
        isLast
        index={2}
        state={isConnected ? 'done' : status === 'idle' ? 'pending' : 'active'}
        title={t('onboarding.connect.ib.step2Title')}
        body={t('onboarding.connect.ib.step2Body')}
      >
        <div className="flex items-start gap-2.5 *:first:flex-1">
          <IbStatusBox {...connection} />
          {!isConnected && (
            <Button busy={isTesting} onClick={() => void runIbConnectionTest(t)}>
              {t(`onboarding.connect.ib.${isTesting ? 'testCtaBusy' : idleAction}`)}
            </Button>
          )}
        </div>
        <IbAdvancedSettings />
      </IbStepCard>
    </ol>
  );
}
