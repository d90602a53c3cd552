import { useI18n } from '../../foundation/i18n';
import type { OnboardingStepId } from '../../foundation/onboarding';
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

interface StepProgressProps {
  current: OnboardingStepId;
  completed: readonly OnboardingStepId[];
  steps: readonly OnboardingStepId[];
  onJump: (step: OnboardingStepId) => void;
}

export function OnboardingStepProgress({ current, completed, steps, onJump }: StepProgressProps) {
  const { t, textDir } = useI18n();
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
                onClick={() => onJump(step)}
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
