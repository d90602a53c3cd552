import { use, useEffect, type ComponentType } from 'react';
import { useI18n } from '../foundation/i18n';
import { useOnboardingState, type OnboardingStepId } from '../foundation/onboarding';
import { StatusDot } from '../foundation/ui';
import { AiAgentsStep } from './ai-agents/ai-agents-step';
import { ConnectStep } from './connect/connect-step';
import { Backdrop } from './frame/backdrop';
import { OnboardingHeader } from './frame/header';
import { MissionStep } from './intro/mission-step';
import { WelcomeScreen } from './intro/welcome-screen';
import { OnboardingPersistenceContext } from './persistence-provider';
import { ReadyScreen } from './ready/ready-screen';
import { trackOnboardingAction } from './track-action';
import { TradingModeStep } from './trading-mode/trading-mode-step';

const onboardingStepScreens: Record<OnboardingStepId, ComponentType<{ onEnter: () => void }>> = {
  welcome: WelcomeScreen,
  mission: MissionStep,
  ai: AiAgentsStep,
  ib: TradingModeStep,
  connect: ConnectStep,
  ready: ReadyScreen,
};

function OnboardingLoadingScreen() {
  const { t } = useI18n();
  return (
    <p role="status" className="lang-text m-auto flex items-center gap-3 text-soft">
      <StatusDot tone="accent" live />
      {t('onboarding.preparingSetup')}
    </p>
  );
}

export function OnboardingFlow({ onComplete }: { onComplete: () => void }) {
  const { ready } = use(OnboardingPersistenceContext);
  const { step, ib, alpaca } = useOnboardingState();

  useEffect(() => trackOnboardingAction('step', step, { status: step }), [step]);

  if (!ready) return <OnboardingLoadingScreen />;
  const Screen = onboardingStepScreens[step];
  const isSaving = ib.connection.isSaving || alpaca.connection.isSaving;
  return (
    // Inert while the server saves the broker, since "Back" couldn't undo that.
    <div inert={isSaving} className="contents">
      <Backdrop hasArcs={step !== 'mission' && step !== 'ready'} />
      {step !== 'welcome' && <OnboardingHeader />}
      {/* The key resets the scroll position for each step. */}
      <main key={step} className="relative flex min-h-0 flex-1 overflow-x-hidden overflow-y-auto">
        <Screen onEnter={onComplete} />
      </main>
    </div>
  );
}
