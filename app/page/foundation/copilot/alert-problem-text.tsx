import type { StrategyProblem } from '../../../shared/strategy-evaluations';
import { detectTextDirection, translateCodedText, useI18n } from '../i18n';
import { classNames } from '../ui';

/** Says why an alert can't be checked. */
export function AlertProblemText({ problem }: { problem: StrategyProblem }) {
  const { t } = useI18n();
  const { kind } = problem;
  const reason = translateCodedText(t, problem.reason);
  return (
    <div className={classNames('text-sm', kind === 'failed' ? 'text-loss' : 'text-muted')}>
      <p>{t(`copilot.alert.${kind}Because`)}</p>
      <p dir={detectTextDirection(reason)} className="line-clamp-3">
        {reason}
      </p>
    </div>
  );
}
