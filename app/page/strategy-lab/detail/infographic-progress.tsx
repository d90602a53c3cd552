import { useI18n } from '../../foundation/i18n';
import { Button } from '../../foundation/ui';
import { useNow } from '../common/use-now';

const EXPECTED_SECS = 90;
const MAX_PERCENT = 95;

/**
 * Replaces the infographic button while the image is being created. The progress is estimated from
 * the elapsed time.
 */
export function InfographicProgress({ startedAt }: { startedAt: number }) {
  const { t } = useI18n();
  const elapsed = Math.max(0, useNow(250) - startedAt) / 1000;
  const percent = Math.min(MAX_PERCENT, (elapsed / EXPECTED_SECS) * 100);
  return (
    <>
      <Button
        size="small"
        busy
        className="cursor-wait"
        title={t('strategyLab.infographic.subtitle')}
      >
        {t('strategyLab.infographic.creating', {
          sec: Math.round(Math.max(0, EXPECTED_SECS - elapsed)),
        })}
      </Button>
      <div
        role="progressbar"
        aria-valuenow={Math.round(percent)}
        className="h-1 w-48 overflow-clip rounded-full bg-track"
      >
        <div className="h-full bg-violet transition-[width]" style={{ width: `${percent}%` }} />
      </div>
      <p className="flex w-48 justify-between text-xs text-muted tabular-nums">
        <span>{t('strategyLab.infographic.elapsed', { sec: Math.round(elapsed) })}</span>
        <span>{t('strategyLab.infographic.avg', { sec: EXPECTED_SECS })}</span>
      </p>
    </>
  );
}
