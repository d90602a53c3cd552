import { Rocket } from 'lucide-react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { useI18n } from '../../foundation/i18n';
import { Button, NumberField, TextField } from '../../foundation/ui';
import { defaultDeployConfig, sessionOrDefault } from '../common/strategy-settings';
import type { StrategyActions } from './use-strategy-actions';

const MIN_CADENCE_SECS = 5;

export function initialSession(strategy: PythonStrategyMeta) {
  const { sessionStart, sessionEnd } = sessionOrDefault(strategy);
  // A time input needs two digits for the hour: 9:30 would show as empty.
  return { sessionStart: sessionStart.padStart(5, '0'), sessionEnd: sessionEnd.padStart(5, '0') };
}

export function initialDeployFields(strategy: PythonStrategyMeta) {
  const { evaluateEverySecs, ignoreOpenPosition } = strategy.deployment ?? defaultDeployConfig;
  const { isLookbackChosen, lookbackDays } = strategy.deployment ?? {};
  return {
    // An agent may have chosen it, since the strategy reads more history than others.
    ...(isLookbackChosen && { lookbackDays }),
    cadence: String(evaluateEverySecs),
    ...initialSession(strategy),
    ignoreOpenPosition,
  };
}

type DeployFields = ReturnType<typeof initialDeployFields>;

function toRequest({ cadence, ...fields }: DeployFields) {
  return {
    ...fields,
    evaluateEverySecs: Math.max(
      MIN_CADENCE_SECS,
      Number(cadence) || defaultDeployConfig.evaluateEverySecs,
    ),
  };
}

interface DeployFormProps {
  fields: DeployFields;
  onChange: (fields: DeployFields) => void;
  actions: StrategyActions;
}

export function DeployForm({ fields, onChange, actions }: DeployFormProps) {
  const { t } = useI18n();
  const change = (changed: Partial<DeployFields>) => onChange({ ...fields, ...changed });
  return (
    <>
      <div className="grid max-w-xl grid-cols-3 gap-3">
        <NumberField
          label={t('strategyLab.cadence')}
          min={MIN_CADENCE_SECS}
          value={fields.cadence}
          onChange={(cadence) => change({ cadence })}
        />
        {(['sessionStart', 'sessionEnd'] as const).map((name) => (
          <TextField
            key={name}
            type="time"
            hint="ET"
            style={{ direction: 'ltr' }}
            label={t(`strategyLab.${name}`)}
            value={fields[name]}
            onChange={(time) => change({ [name]: time })}
          />
        ))}
      </div>
      <p className="text-sm text-muted">{t('strategyLab.sessionHint')}</p>
      <label className="flex cursor-pointer items-start gap-2.5 self-start">
        <input
          type="checkbox"
          className="mt-1 accent-accent"
          checked={fields.ignoreOpenPosition}
          onChange={(event) => change({ ignoreOpenPosition: event.target.checked })}
        />
        <span>
          {t('strategyLab.ignoreOpenPositionLabel')}
          <span className="block text-sm text-muted">
            {t('strategyLab.ignoreOpenPositionHint')}
          </span>
        </span>
      </label>
      <Button
        tone="primary"
        className="self-start"
        icon={<Rocket size={14} />}
        disabled={actions.isBusy}
        onClick={() => void actions.deployStrategy(toRequest(fields))}
      >
        {t(actions.isBusy ? 'strategyLab.deploying' : 'strategyLab.confirmDeploy')}
      </Button>
    </>
  );
}
