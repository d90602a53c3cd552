import { useI18n } from '../../foundation/i18n';
import { ChartCard } from './chart-card';
import { ComingPanel } from './coming-panel';

export function MainColumn() {
  const { t } = useI18n();
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-3 overflow-y-auto p-3">
      <ComingPanel title={t('briefing.title')} />
      <ChartCard />
      <ComingPanel title={t('strategyMonitor.title')} />
      <ComingPanel title={t('realtimeNews.title')} />
      <ComingPanel title={t('aiDirection.title')} />
    </div>
  );
}
