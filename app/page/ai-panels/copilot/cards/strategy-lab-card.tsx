import { FlaskConical } from 'lucide-react';
import type { StrategyLabResult } from '../../../../shared/copilot-messages';
import { formatBarSize } from '../../../foundation/format';
import { detectTextDirection, useI18n } from '../../../foundation/i18n';
import { Badge, Button } from '../../../foundation/ui';
import { useCopilot } from '../state/copilot';
import { Card } from './card';

/** A strategy that was saved, started or stopped. */
export function StrategyLabCard({ result: { change, strategy } }: { result: StrategyLabResult }) {
  const { t, language } = useI18n();
  const { host } = useCopilot();
  const { id, name, description, symbol, barSize, status, deployment } = strategy;
  const isRunning = deployment?.active || status === 'deployed';
  return (
    <Card
      title={name || id}
      icon={<FlaskConical size={15} className="text-violet" />}
      subtitle={
        <>
          <span className="block text-violet">{t('copilot.strategyLabCard.eyebrow')}</span>
          <bdi dir="ltr">{`${symbol || '-'} · ${formatBarSize(barSize || '1 min', language)} · ${id}`}</bdi>
        </>
      }
      badge={
        <Badge tone={isRunning ? 'gain' : 'neutral'}>
          {t(isRunning ? 'copilot.strategyLabCard.monitoring' : 'copilot.strategyLabCard.draft')}
        </Badge>
      }
      actions={
        <Button onClick={() => host.get().onOpenStrategyLab()}>
          {t('copilot.strategyLabCard.openLab')}
        </Button>
      }
    >
      {description && (
        <p dir={detectTextDirection(description)} className="text-soft">
          {description}
        </p>
      )}
      {!isRunning && (
        <p className="text-sm text-muted">
          {t(`copilot.strategyLabCard.${change}`)} {t('copilot.strategyLabCard.evidenceHint')}
        </p>
      )}
    </Card>
  );
}
