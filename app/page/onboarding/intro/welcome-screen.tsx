import { ChartCandlestick, ScanSearch, ShieldCheck, SquareTerminal } from 'lucide-react';
import { useState } from 'react';
import { useI18n } from '../../foundation/i18n';
import { titleBarPadding } from '../../foundation/layout/title-bar';
import { nextOnboardingStep } from '../../foundation/onboarding';
import { classNames } from '../../foundation/ui';
import { LanguageSwitcher } from '../frame/language-switcher';
import { AccentText, ForwardButton, StepColumn } from '../frame/step-parts';

const features = [
  { id: 'discover', icon: ScanSearch },
  { id: 'automate', icon: SquareTerminal },
  { id: 'execute', icon: ChartCandlestick },
] as const;

function WelcomeMark() {
  const [hasImage, setHasImage] = useState(true);
  return (
    <div aria-hidden className="relative size-36 [@media(max-height:900px)]:size-28">
      <div className="absolute -inset-20 animate-pulse bg-radial-[closest-side] from-accent/25 to-transparent [animation-duration:5.5s]" />
      {hasImage && (
        <img
          src="/nimbrel-mark.png"
          alt="Nimbrel"
          draggable={false}
          onError={() => setHasImage(false)}
          className="relative size-full"
        />
      )}
    </div>
  );
}

function WelcomeFeature({ id, icon: Icon }: (typeof features)[number]) {
  const { t } = useI18n();
  return (
    <div className="flex flex-col items-center gap-1">
      <span className="mb-2 grid size-14 place-items-center rounded-lg border border-accent/20 bg-accent/8 text-accent">
        <Icon size={26} strokeWidth={1.5} />
      </span>
      <h2 className="font-semibold">{t(`onboarding.welcome.feature.${id}.title`)}</h2>
      <p className="text-sm text-balance text-muted">
        {t(`onboarding.welcome.feature.${id}.desc`)}
      </p>
    </div>
  );
}

export function WelcomeScreen() {
  const { t } = useI18n();
  return (
    <>
      <div className={classNames('window-bar absolute inset-x-0 top-0', titleBarPadding())}>
        <div className="flex h-header items-end justify-end px-5">
          <LanguageSwitcher />
        </div>
      </div>
      <StepColumn className="max-w-[46rem]">
        <WelcomeMark />
        <h1 className="text-[46px]/tight font-bold tracking-tight max-[760px]:text-3xl">
          {t('onboarding.welcome.headlineLead')}{' '}
          <AccentText>{t('onboarding.welcome.headlineBrand')}</AccentText>
        </h1>
        <p className="-mt-2 text-lg text-soft">
          {t('onboarding.welcome.subheadLine1')}
          <br />
          {t('onboarding.welcome.subheadLine2')}
        </p>
        <div className="my-4 grid grid-cols-3 gap-4">
          {features.map((feature) => (
            <WelcomeFeature key={feature.id} {...feature} />
          ))}
        </div>
        <ForwardButton autoFocus onClick={nextOnboardingStep}>
          {t('onboarding.welcome.primaryCta')}
        </ForwardButton>
        <footer className="mt-2 flex items-center gap-3 text-start text-sm text-muted">
          <ShieldCheck size={22} strokeWidth={1.5} className="shrink-0 text-accent" />
          <p>
            {t('onboarding.welcome.trustLine1')}
            <br />
            {t('onboarding.welcome.trustLine2')}
          </p>
        </footer>
      </StepColumn>
    </>
  );
}
