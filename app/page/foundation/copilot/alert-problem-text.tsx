import { ACCOUNT_LOADING, type StrategyProblem } from '../../../shared/strategy-evaluations';
import { useI18n } from '../i18n';
import { classNames } from '../ui';

/** Says why an alert can't be checked: in the user's language, then in the evaluation's English. */
export function AlertProblemText({ problem: { kind, reason } }: { problem: StrategyProblem }) {
  const { t } = useI18n();
  const isLoading = reason === ACCOUNT_LOADING;
  return (
    <div className={classNames('text-sm', kind === 'failed' ? 'text-loss' : 'text-muted')}>
      <p dir="auto">
        {t(isLoading ? 'copilot.alert.accountLoading' : `copilot.alert.${kind}Because`)}
      </p>
      {!isLoading && (
        <p dir="auto" className="line-clamp-3">
          {reason}
        </p>
      )}
    </div>
  );
}
