import { FlaskConical, Sparkles } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { Badge, classNames } from '../../foundation/ui';

const steps = [0, 1, 2, 3, 4] as const;

export function PreviewStrategyLab() {
  const { t, textDir } = useI18n();
  return (
    <div
      dir={textDir}
      className="flex w-[400px] shrink-0 flex-col gap-2.5 border-l border-line p-3.5 text-sm max-[1180px]:hidden"
    >
      <div className="flex items-center gap-2.5">
        <span className="grid size-8 shrink-0 place-items-center rounded-full bg-accent text-on-accent">
          <FlaskConical size={16} />
        </span>
        <div className="min-w-0 flex-1">
          <p className="text-base font-semibold">{t('onboarding.ready.preview.strategyLab')}</p>
          <p className="truncate text-xs text-muted">TSLA 5m Opening Range Second-Push Breakout</p>
        </div>
        <Badge tone="accent">{t('onboarding.ready.preview.active')}</Badge>
      </div>
      <div className="flex justify-between text-xs">
        {steps.map((step) => (
          <span
            key={step}
            className={classNames(
              'rounded-full border px-2 py-0.5',
              step === 0 ? 'border-accent/30 bg-accent/12 text-accent' : 'border-line text-muted',
            )}
          >
            {step + 1} {t(`onboarding.ready.preview.strategySteps.${step}`)}
          </span>
        ))}
      </div>
      <div className="flex flex-col items-end gap-0.5">
        <p className="rounded-md bg-float px-3 py-1.5">{t('onboarding.ready.preview.chatUser')}</p>
        <span className="figure text-xs text-muted">10:02 AM</span>
      </div>
      <div className="flex min-h-0 gap-2">
        <span className="grid size-6 shrink-0 place-items-center rounded-full bg-accent/14 text-accent">
          <Sparkles size={13} />
        </span>
        <div className="flex min-w-0 flex-1 flex-col gap-2">
          <p>{t('onboarding.ready.preview.chatAssistantIntro')}</p>
          <img
            src="/strategy-infographic-sample.png"
            alt=""
            loading="lazy"
            className="h-[150px] min-h-0 w-full rounded-sm border border-line object-cover"
          />
          <p className="text-soft">{t('onboarding.ready.preview.strategyIdea')}</p>
          <span className="rounded-xs border border-accent/30 bg-accent/12 py-1 text-center font-medium text-accent">
            {t('onboarding.ready.preview.openStrategy')}
          </span>
        </div>
      </div>
    </div>
  );
}
