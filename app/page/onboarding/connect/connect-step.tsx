import { ShieldCheck } from 'lucide-react';
import type { BrokerId } from '../../../shared/broker-records';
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
import { continueFrom, trackOnboardingAction } from '../track-action';
import { AlpacaConnectForm } from './alpaca-connect-form';
import { runAlpacaConnectionTest, runIbConnectionTest } from './connection-tests';
import { IbConnectPanel } from './ib-connect-panel';

/** The simulation needs no connection. */
type ConnectedBroker = Exclude<BrokerId, 'simulation'>;

function SelectedBrokerChip({ broker }: { broker: ConnectedBroker }) {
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

const runTest = { alpaca: runAlpacaConnectionTest, ib: runIbConnectionTest };
const forms = { alpaca: AlpacaConnectForm, ib: IbConnectPanel };

/** Only "Continue" activates the broker. "Back" and "Skip for now" change nothing. */
function ConnectActionBar({ broker }: { broker: ConnectedBroker }) {
  const { t } = useI18n();
  const { status, isSaving } = useOnboardingState()[broker].connection;
  // While saving, a second click must not trigger "Skip for now".
  const canContinue = status === 'ok' || isSaving;

  async function saveAndContinue(): Promise<void> {
    if (await runTest[broker](t, { persist: true })) continueFrom('connect');
  }
  function skip(): void {
    trackOnboardingAction('skip', 'connect', { status: 'skipped' });
    nextOnboardingStep();
  }
  return (
    <div className="flex w-full justify-between">
      <Button size="large" tone="quiet" onClick={previousOnboardingStep}>
        {t('onboarding.connect.back')}
      </Button>
      {canContinue ? (
        <ForwardButton busy={isSaving} onClick={() => void saveAndContinue()}>
          {t('onboarding.connect.continue')}
        </ForwardButton>
      ) : (
        <ForwardButton tone="plain" icon={null} onClick={skip}>
          {t('onboarding.connect.skip')}
        </ForwardButton>
      )}
    </div>
  );
}

export function ConnectStep() {
  const { t } = useI18n();
  const broker = useOnboardingState().broker.selected;
  if (broker === 'simulation') return null;
  const texts = `onboarding.connect.${broker}` as const;
  const Form = forms[broker];
  return (
    <StepColumn className="max-w-[56rem]">
      <SelectedBrokerChip broker={broker} />
      <StepHeading
        lead={t('onboarding.connect.headlineLead')}
        accent={t(`${texts}.brand`)}
        lines={[t(`${texts}.subhead`)]}
      />
      <Form />
      <TrustNote
        icon={ShieldCheck}
        title={t(`${texts}.footerTitle`)}
        body={t(`${texts}.footerBody`)}
      />
      <ConnectActionBar broker={broker} />
    </StepColumn>
  );
}
