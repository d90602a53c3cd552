import { X } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { Button, IconButton } from '../../foundation/ui';
import { StepNumber } from '../common/step-number';

/** Each button is shown only if its handler is set. */
export function GettingStarted({
  onDismiss,
  onBrowse,
}: {
  onDismiss?: () => void;
  onBrowse?: () => void;
}) {
  const { t } = useI18n();
  return (
    <section className="flex flex-col gap-3 rounded-md border border-accent/20 bg-accent/5 p-4">
      <div className="flex items-center justify-between gap-2">
        <h3 className="font-semibold">{t('strategyLab.gettingStarted.title')}</h3>
        {onDismiss && (
          <IconButton
            size="small"
            label={t('strategyLab.gettingStarted.dismiss')}
            onClick={onDismiss}
          >
            <X size={14} />
          </IconButton>
        )}
      </div>
      <ol className="grid gap-3 sm:grid-cols-3">
        {([1, 2, 3] as const).map((step) => (
          <li key={step} className="flex items-center gap-2 text-soft">
            <StepNumber step={step} />
            {t(`strategyLab.gettingStarted.step${step}`)}
          </li>
        ))}
      </ol>
      {onBrowse && (
        <Button tone="primary" className="self-start" onClick={onBrowse}>
          {t('strategyLab.gettingStarted.cta')}
        </Button>
      )}
    </section>
  );
}
