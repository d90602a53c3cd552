import type { StrategyProblem } from '../../../shared/strategy-evaluations';
import { useI18n } from '../i18n';
import { classNames } from '../ui';

/** Says why an alert can't be checked: in the user's language, then in the evaluation's English. */
export function AlertProblemText({ problem }: { problem: StrategyProblem }) {
  const { t } = useI18n();
  const { kind, reason, isAccountLoading } = problem;
  return (
    <div className={classNames('text-sm', kind === 'failed' ? 'text-loss' : 'text-muted')}>
      <p dir="auto">
        {t(isAccountLoading ? 'copilot.alert.accountLoading' : `copilot.alert.${kind}Because`)}
      </p>
      {!isAccountLoading && (
        <p dir="auto" className="line-clamp-3">
          {reason}
        </p>
      )}
    </div>
  );
}
