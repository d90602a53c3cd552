import { Zap } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { classNames } from '../../foundation/ui';
import { runOnceResultText, type RunOutcome } from './run-once';

export function RunResult({ outcome }: { outcome: RunOutcome }) {
  const { t } = useI18n();
  return (
    <span
      role="status"
      className={classNames(
        'flex min-w-0 items-center gap-1.5 text-sm',
        outcome.error ? 'text-loss' : 'text-soft',
      )}
    >
      <Zap size={12} aria-hidden className="shrink-0" />
      <span className="min-w-0 break-words">{runOnceResultText(outcome, t)}</span>
    </span>
  );
}
