import { FlaskConical, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { useI18n } from '../../foundation/i18n';
import { Button, EmptyState, Panel } from '../../foundation/ui';
import { useDeployments } from '../common/deployments';
import { isActive } from '../common/strategy-settings';
import { MonitorRow } from './monitor-row';
import { createMonitor } from './monitor-store';

interface StrategyMonitorCardProps {
  onOpenStrategyLab: () => void;
  onCreateStrategy: () => void;
}

/** The active Python strategies with their results, and stopped ones that need attention. */
export function StrategyMonitorCard({
  onOpenStrategyLab,
  onCreateStrategy,
}: StrategyMonitorCardProps) {
  const { t } = useI18n();
  const [monitor] = useState(createMonitor);
  const deployments = useDeployments();

  const createButton = (labelClass?: string) => (
    <Button
      size="small"
      className="text-accent!"
      title={t('strategyMonitor.create')}
      icon={<Sparkles size={13} />}
      onClick={onCreateStrategy}
    >
      <span className={labelClass}>{t('strategyMonitor.create')}</span>
    </Button>
  );
  return (
    <Panel
      flush
      className="@container"
      title={t('strategyMonitor.title')}
      note={
        deployments && t('strategyMonitor.subtitle', { count: deployments.filter(isActive).length })
      }
      actions={
        <>
          {/* In a narrow card the label and the icon would crowd out the title. */}
          {createButton('@max-md:sr-only')}
          <Button
            size="small"
            icon={<FlaskConical size={13} className="@max-md:hidden" />}
            onClick={onOpenStrategyLab}
          >
            {t('strategyLab.title')}
          </Button>
        </>
      }
    >
      {deployments?.length === 0 ? (
        <EmptyState className="py-4!" title={t('strategyMonitor.empty')} action={createButton()}>
          {t('strategyMonitor.emptyHint')}
        </EmptyState>
      ) : (
        <ul className="divide-y divide-line">
          {deployments?.map((strategy) => (
            <MonitorRow key={strategy.id} monitor={monitor} strategy={strategy} />
          ))}
        </ul>
      )}
    </Panel>
  );
}
