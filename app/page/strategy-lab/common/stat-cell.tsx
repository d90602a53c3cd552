import { classNames } from '../../foundation/ui';
import { formatSignedUsd, pnlColors, toneOfPnl } from './money';

type StatTone = keyof typeof pnlColors;

interface StatCellProps {
  label: string;
  value: string;
  sub?: string;
  tone?: StatTone;
  subTone?: StatTone;
}

/** A figure inside a `<dl>`. */
export function StatCell({
  label,
  value,
  sub,
  tone = 'neutral',
  subTone = 'neutral',
}: StatCellProps) {
  return (
    <div className="min-w-0 rounded-sm bg-raised px-3 py-2">
      <dt className="truncate text-xs text-muted">{label}</dt>
      <dd className={classNames('truncate font-semibold tabular-nums', pnlColors[tone])}>
        <bdi>{value}</bdi>
      </dd>
      {sub && (
        <dd
          className={classNames(
            'truncate text-xs',
            subTone === 'neutral' ? 'text-muted' : pnlColors[subTone],
          )}
        >
          <bdi>{sub}</bdi>
        </dd>
      )}
    </div>
  );
}

export function SignedUsd({ amount, isEstimated }: { amount: number; isEstimated?: boolean }) {
  return (
    <span className={classNames('figure font-medium', pnlColors[toneOfPnl(amount)])}>
      {formatSignedUsd(amount, isEstimated)}
    </span>
  );
}
