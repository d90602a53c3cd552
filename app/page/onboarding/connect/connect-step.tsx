import { ShieldCheck } from 'lucide-react';
import { BrokerMark } from '../../foundation/brand/broker-mark';
import { useI18n } from '../../foundation/i18n';
import {
  goToOnboardingStep,
  nextOnboardingStep,
  previousOnboardingStep,
  useOnboardingState,
} from '../../foundation/onboarding';
import { Button } from '../../foundation/ui';
import { ForwardButton, StepColumn, StepHeading, TrustNote } from '../frame/step-parts';
import { trackOnboardingAction } from '../track-action';
import { AlpacaConnectForm } from './alpaca-connect-form';
import { IbConnectPanel } from './ib-connect-panel';

function SelectedBrokerChip({ broker }: { broker: 'alpaca' | 'ib' }) {
  const { t } = useI18n();
  return (
    <div className="flex items-center gap-2.5 text-sm text-muted">
      {t('onboarding.connect.selectedLabel')}
      <span
        dir="ltr"
        className="flex h-7 items-center gap-2 rounded-full border border-line-strong bg-card ps-1.5 pe-3 font-medium text-ink"
      >
        <span aria-hidden>
          <BrokerMark broker={broker} size={20} />
        </span>
        {t(`onboarding.connect.${broker}.brand`)}
      </span>
      <Button tone="quiet" size="small" onClick={() => goToOnboardingStep('ib')}>
        {t('onboarding.connect.changeTradingMode')}
      </Button>
    </div>
  );
}

/** Neither way on calls the server: a passed test has saved the broker, and a skip changes none. */
function ConnectActionBar({ canContinue }: { canContinue: boolean }) {
  const { t } = useI18n();
  function moveOn(): void {
    if (canContinue) trackOnboardingAction('continue', 'connect', { status: 'success' });
    else trackOnboardingAction('skip', 'connect', { status: 'skipped' });
    nextOnboardingStep();
  }
  return (
    <div className="flex w-full justify-between">
      <Button size="large" tone="quiet" onClick={previousOnboardingStep}>
        {t('onboarding.connect.back')}
      </Button>
      <ForwardButton onClick={moveOn} {...(!canContinue && { tone: 'plain', icon: null })}>
        {t(canContinue ? 'onboarding.connect.continue' : 'onboarding.connect.skip')}
      </ForwardButton>
    </div>
  );
}

export function ConnectStep() {
  const { t } = useI18n();
  const state = useOnboardingState();
  const broker = state.broker.selected;
  if (broker === 'simulation') return null;
  const texts = `onboarding.connect.${broker}` as const;
  return (
    <StepColumn className="max-w-[56rem]">
      <SelectedBrokerChip broker={broker} />
      <StepHeading
        lead={t('onboarding.connect.headlineLead')}
        accent={t(`${texts}.brand`)}
        lines={[t(`${texts}.subhead`)]}
      />
      {broker === 'alpaca' ? <AlpacaConnectForm /> : <IbConnectPanel />}
      <TrustNote
        icon={ShieldCheck}
        title={t(`${texts}.footerTitle`)}
        body={t(`${texts}.footerBody`)}
      />
      <ConnectActionBar canContinue={state[broker].connection.status === 'ok'} />
    </StepColumn>
  );
}
