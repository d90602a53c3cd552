import { Settings } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { Footnote, ForwardButton, StepColumn, StepHeading } from '../frame/step-parts';
import { WorkspacePreview } from './workspace-preview';

export function ReadyScreen({ onEnter }: { onEnter: () => void }) {
  const { t } = useI18n();
  return (
    <StepColumn className="max-w-[1408px]">
      <StepHeading
        lead={t('onboarding.ready.headlineLead')}
        accent={t('onboarding.ready.headlineAccent')}
        lines={[t('onboarding.ready.subheadLine1'), t('onboarding.ready.subheadLine2')]}
      />
      <WorkspacePreview />
      <ForwardButton onClick={onEnter}>{t('onboarding.ready.cta')}</ForwardButton>
      <Footnote icon={Settings}>{t('onboarding.ready.footnote')}</Footnote>
    </StepColumn>
  );
}
