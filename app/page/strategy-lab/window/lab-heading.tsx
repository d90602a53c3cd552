import { CircleHelp, FlaskConical } from 'lucide-react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { useHelpCenter } from '../../foundation/help';
import { useI18n } from '../../foundation/i18n';
import { IconButton } from '../../foundation/ui';
import { isActive } from '../common/strategy-settings';

export function LabHeading({
  strategies,
  onClose,
}: {
  strategies: PythonStrategyMeta[];
  onClose: () => void;
}) {
  const { t } = useI18n();
  const help = useHelpCenter();
  const counts = { deployed: strategies.filter(isActive).length, total: strategies.length };
  return (
    <div className="flex items-center gap-3">
      <FlaskConical size={18} aria-hidden className="text-accent" />
      <span aria-hidden className="text-lg font-semibold">
        {t('strategyLab.title')}
      </span>
      <span className="me-auto truncate text-sm text-muted">
        {t('strategyLab.subtitle', counts)}
      </span>
      <IconButton
        className="-me-2"
        label={t('strategyLab.openHelp')}
        onClick={() => {
          onClose();
          help.open('04-strategies/01-strategy-lab');
        }}
      >
        <CircleHelp size={16} />
      </IconButton>
    </div>
  );
}
