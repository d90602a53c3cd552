import { useI18n } from '../../foundation/i18n';
import {
  goToOnboardingStep,
  isStepAllowed,
  progressStepIds,
  useOnboardingState,
} from '../../foundation/onboarding';
import { classNames } from '../../foundation/ui';

/** Each step's name among the `onboarding.progress` texts. */
const textNames = {
  welcome: 'welcome',
  mission: 'mission',
  ai: 'ai',
  ib: 'trading',
  connect: 'connect',
  ready: 'finish',
} as const;

const looks = {
  current: { circle: 'border-accent bg-accent text-on-accent', label: 'font-semibold text-ink' },
  visited: { circle: 'border-accent/60 text-accent', label: 'text-ink' },
  ahead: { circle: 'border-line-strong text-muted', label: 'text-muted' },
};

export function OnboardingStepProgress() {
  const { t, textDir } = useI18n();
  const { step: current, completed, broker } = useOnboardingState();
  const steps = progressStepIds.filter((id) => isStepAllowed(id, broker));
  return (
    <ol
      dir={textDir}
      aria-label={t('onboarding.progress.setupProgress')}
      className="flex items-center gap-2"
    >
      {steps.map((step, index) => {
        const name = textNames[step];
        const state = step === current ? 'current' : completed.includes(step) ? 'visited' : 'ahead';
        const { circle, label } = looks[state];
        const content = (
          <>
            <span
              className={classNames(
                'grid size-6 place-items-center rounded-full border text-sm font-semibold',
                circle,
              )}
            >
              {index + 1}
            </span>
            <span className={classNames('whitespace-nowrap max-[760px]:sr-only', label)}>
              {t(`onboarding.progress.${name}`)}
            </span>
          </>
        );
        return (
          <li
            key={step}
            aria-current={state === 'current' ? 'step' : undefined}
            className="flex items-center gap-2"
          >
            {index > 0 && <span aria-hidden className="h-px w-4 bg-white/16 xl:w-8" />}
            {state === 'visited' ? (
              <button
                type="button"
                aria-label={t('onboarding.progress.goBackTo', {
                  step: t(`onboarding.progress.${name}Long`),
                })}
                onClick={() => goToOnboardingStep(step)}
                className="flex items-center gap-2 rounded-full transition-opacity hover:opacity-75"
              >
                {content}
              </button>
            ) : (
              content
            )}
          </li>
        );
      })}
    </ol>
  );
}
