import type { StrategyProblem } from '../../../shared/strategy-evaluations';
import { translateCodedText, useI18n } from '../i18n';
import { classNames } from '../ui';

/** Says why an alert can't be checked. */
export function AlertProblemText({ problem }: { problem: StrategyProblem }) {
  const { t } = useI18n();
  const { kind, reason } = problem;
  return (
    <div className={classNames('text-sm', kind === 'failed' ? 'text-loss' : 'text-muted')}>
      <p dir="auto">{t(`copilot.alert.${kind}Because`)}</p>
      <p dir="auto" className="line-clamp-3">
        {translateCodedText(t, reason)}
      </p>
    </div>
  );
}
