import { ChartPie, Compass, Info, Radar, ShieldCheck, Workflow } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import {
  getOnboardingState,
  missionIds,
  updateOnboardingState,
  useOnboardingState,
  type MissionId,
} from '../../foundation/onboarding';
import { classNames } from '../../foundation/ui';
import { choiceCardClasses, RadioDot } from '../frame/choice-card';
import { Footnote, ForwardButton, StepColumn, StepHeading, TrustNote } from '../frame/step-parts';
import { continueFrom, trackOnboardingAction } from '../track-action';
import { useSimulationSwitch } from '../trading-mode/use-simulation-switch';

const missionLooks = {
  discover: { icon: Radar, color: 'text-accent' },
  strategy: { icon: Workflow, color: 'text-violet' },
  portfolio: { icon: ChartPie, color: 'text-info' },
  explore: { icon: Compass, color: 'text-warn' },
};

function selectMission(mission: MissionId): void {
  updateOnboardingState({ mission: { selected: mission } });
  trackOnboardingAction('select_mission', 'mission', { mission });
}

function MissionCard({ id, isActive }: { id: MissionId; isActive: boolean }) {
  const { t } = useI18n();
  const { icon: Icon, color } = missionLooks[id];
  return (
    <button
      type="button"
      role="radio"
      aria-checked={isActive}
      onClick={() => selectMission(id)}
      className={classNames(choiceCardClasses(isActive), 'py-7 hover:-translate-y-0.5')}
    >
      <RadioDot isChosen={isActive} />
      <span
        className={classNames(
          'mb-2 grid size-16 place-items-center rounded-lg border border-current/24 bg-current/12',
          color,
        )}
      >
        <Icon size={30} strokeWidth={1.5} />
      </span>
      <span className="text-lg font-semibold">{t(`onboarding.mission.missions.${id}.title`)}</span>
      <span className="text-soft">{t(`onboarding.mission.missions.${id}.desc`)}</span>
    </button>
  );
}

export function MissionStep({ onEnter }: { onEnter: () => void }) {
  const { t } = useI18n();
  const { mission, broker } = useOnboardingState();
  const simulation = useSimulationSwitch(() => {
    // The user may have moved on meanwhile.
    const { step, mission } = getOnboardingState();
    if (step === 'mission' && mission.selected === 'explore') onEnter();
  });

  /** Exploring needs neither an agent nor a broker. */
  function moveOn(): void {
    if (mission.selected !== 'explore') return continueFrom('mission');
    if (broker.selected !== 'simulation')
      updateOnboardingState({ broker: { selected: 'simulation' } });
    trackOnboardingAction('continue', 'mission', { status: 'success' });
    void simulation.switchToSimulation();
  }

  const question = t('onboarding.mission.question');
  return (
    <StepColumn className="max-w-[1180px]">
      <StepHeading
        lead={t('onboarding.mission.headlineLead')}
        accent={t('onboarding.mission.headlineAccent')}
      />
      <div>
        <h2 className="text-xl font-semibold">{question}</h2>
        <p className="mt-1 text-lg text-soft">{t('onboarding.mission.intro')}</p>
      </div>
      <div
        role="radiogroup"
        aria-label={question}
        className="my-2 grid w-full gap-4 min-[561px]:grid-cols-2 min-[1081px]:grid-cols-4"
      >
        {missionIds.map((id) => (
          <MissionCard key={id} id={id} isActive={id === mission.selected} />
        ))}
      </div>
      {simulation.failure || (
        <TrustNote
          icon={ShieldCheck}
          title={t('onboarding.mission.trustTitle')}
          body={t('onboarding.mission.trustBody')}
        />
      )}
      <ForwardButton busy={simulation.isSwitching} onClick={moveOn}>
        {t('onboarding.mission.continue')}
      </ForwardButton>
      <Footnote icon={Info}>{t('onboarding.mission.footnote')}</Footnote>
    </StepColumn>
  );
}
