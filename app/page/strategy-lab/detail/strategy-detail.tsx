import { useId, useState, type ReactNode } from 'react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { isCryptoPair } from '../../../shared/symbols';
import { useI18n } from '../../foundation/i18n';
import { BacktestPanel } from '../backtest/backtest-panel';
import type { BacktestRunRecord } from '../backtest/run-backtest';
import { StepNumber } from '../common/step-number';
import { StrategyProblem } from '../common/strategy-problem';
import { isActive } from '../common/strategy-settings';
import { DeployForm, initialDeployFields, initialSession } from './deploy-form';
import { DetailHeader } from './detail-header';
import { LiveView } from './live-view';
import { ParameterEditor } from './parameter-editor';
import { StrategyBriefCard } from './strategy-brief-card';
import { useStrategyActions, type StrategyListeners } from './use-strategy-actions';
import { useStrategyEditor } from './use-strategy-editor';

function Section({
  step,
  title,
  hint,
  children,
}: {
  step: number;
  title: string;
  hint?: string;
  children: ReactNode;
}) {
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className="flex flex-col gap-3 border-t border-line pt-4">
      <div>
        <h4 id={titleId} className="flex items-center gap-2 text-lg font-semibold">
          <StepNumber step={step} />
          {title}
        </h4>
        {hint && <p className="ps-7 text-sm text-muted">{hint}</p>}
      </div>
      {children}
    </section>
  );
}

interface StrategyDetailProps extends StrategyListeners {
  strategy: PythonStrategyMeta;
  codexAvailable: boolean;
  onBack: () => void;
  onEditWithCopilot?: (prompt: string) => void;
}

/**
 * The screen to edit, backtest, activate and monitor one strategy. Needs a `key` by strategy id.
 */
export function StrategyDetail(props: StrategyDetailProps) {
  const { strategy, codexAvailable, onBack, onChanged, onEditWithCopilot } = props;
  const { t } = useI18n();
  const actions = useStrategyActions(strategy.id, props);
  const editor = useStrategyEditor(strategy, onChanged, actions.setError);
  const [backtest, setBacktest] = useState<BacktestRunRecord | null>(null);
  // State of the form lives here, so that it survives an activation.
  const [deployFields, setDeployFields] = useState(() => initialDeployFields(strategy));
  const isPair = isCryptoPair(strategy.symbol ?? '');
  const [wasPair, setWasPair] = useState(isPair);
  if (wasPair !== isPair) {
    // Crypto pairs and shares have different hours, so these reset; other fields keep the user's
    // input.
    setWasPair(isPair);
    setDeployFields({ ...deployFields, ...initialSession(strategy) });
  }

  return (
    <>
      <DetailHeader
        strategy={strategy}
        actions={actions}
        onBack={onBack}
        onEditWithCopilot={onEditWithCopilot}
      />
      <Section step={1} title={t('strategyLab.detail.about')}>
        <StrategyBriefCard
          strategy={strategy}
          backtest={backtest}
          codexAvailable={codexAvailable}
          onInfographicSaved={({ id, infographic }) => onChanged({ id, infographic })}
        />
        <ParameterEditor strategy={strategy} editor={editor} />
      </Section>
      <Section
        step={2}
        title={t('strategyLab.detail.backtestTitle')}
        hint={t('strategyLab.detail.backtestHint')}
      >
        <BacktestPanel
          strategy={editor.edited}
          run={backtest}
          onStart={() => actions.setError(null)}
          onFinish={setBacktest}
        />
      </Section>
      <Section
        step={3}
        title={t('strategyLab.detail.deployTitle')}
        hint={t('strategyLab.detail.deployHint')}
      >
        {isActive(strategy) ? (
          <LiveView strategy={strategy} actions={actions} />
        ) : (
          <>
            <StrategyProblem strategy={strategy} />
            <DeployForm fields={deployFields} onChange={setDeployFields} actions={actions} />
          </>
        )}
      </Section>
    </>
  );
}
