import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { useI18n } from '../../foundation/i18n';
import { Badge } from '../../foundation/ui';
import { isActive } from './strategy-settings';

export function StatusBadge({ strategy }: { strategy: PythonStrategyMeta }) {
  const { t } = useI18n();
  return isActive(strategy) ? (
    <Badge tone="accent">{t('strategyLab.status.deployed')}</Badge>
  ) : (
    <Badge>{t('strategyLab.status.draft')}</Badge>
  );
}
