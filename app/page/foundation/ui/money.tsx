import {
  absentFigure,
  formatCompactUsd,
  formatMoney,
  isFigure,
  roundHalfAwayFromZero,
  type Figure,
} from '../format';
import { classNames } from './class-names';

const forms = {
  /** $12.50 or -$12.50: balances, prices. */
  plain: (value: number) => formatMoney(value),
  /** +$12.50 or -$12.50: P&L. */
  signed: (value: number) => formatMoney(value, true),
  /** $1.3k: calendars and narrow columns. */
  compact: formatCompactUsd,
};

interface MoneyProps {
  value: Figure;
  form?: keyof typeof forms;
  /** Green above zero, red below, grey at zero, after rounding to cents like the text. */
  coloured?: boolean;
  className?: string;
}

export function Money({ value, form = 'plain', coloured = false, className }: MoneyProps) {
  const cents = isFigure(value) ? roundHalfAwayFromZero(value) : 0;
  const colour = cents > 0 ? 'text-gain' : cents < 0 ? 'text-loss' : 'text-muted';
  return (
    <span className={classNames('figure', coloured && colour, className)}>
      {isFigure(value) ? forms[form](value) : absentFigure}
    </span>
  );
}
