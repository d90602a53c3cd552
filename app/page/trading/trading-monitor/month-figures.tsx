import type { ReactNode } from 'react';
import type { TradeAggregate } from '../../../shared/trading-performance';
import { formatInteger, formatPercent } from '../../foundation/format';
import { classNames, Money } from '../../foundation/ui';

interface FigureProps {
  label: string;
  children: ReactNode;
  /** Small print below the figure. */
  note?: string;
  className?: string;
}

/** A labelled figure. */
export function Figure({ label, children, note, className }: FigureProps) {
  return (
    <div className="min-w-0 rounded-md border border-line bg-card px-4 py-3">
      <dt className="truncate text-xs text-muted">{label}</dt>
      <dd className={classNames('figure mt-1 text-lg font-semibold', className)}>{children}</dd>
      {note && <dd className="figure text-xs text-muted">{note}</dd>}
    </div>
  );
}

/** The month's eight key figures; missing ones count as 0. */
export function MonthFigures({ totals }: { totals: TradeAggregate | undefined }) {
  const of = (name: keyof TradeAggregate) => totals?.[name] ?? 0;
  return (
    <div className="@container">
      <dl className="grid grid-cols-4 gap-2 @min-[1256px]:grid-cols-8">
        <Figure label="Gross P&L">
          <Money value={of('grossPnl')} coloured />
        </Figure>
        <Figure label="Avg Winner">
          <Money value={of('avgWinner')} coloured />
        </Figure>
        <Figure label="Avg Loser">
          <Money value={of('avgLoser')} coloured />
        </Figure>
        <Figure
          label="Risk / Trade"
          className="text-warn"
          note={formatPercent(totals?.riskPercent)}
        >
          <Money value={Math.abs(of('riskPerTrade'))} />
        </Figure>
        <Figure
          label="Avg Position"
          className="text-info"
          note={`${formatInteger(totals?.averagePositionShares)} sh`}
        >
          <Money value={of('averagePositionSize')} />
        </Figure>
        <Figure label="Commissions" className="text-soft">
          <Money value={Math.abs(of('commissions'))} />
        </Figure>
        <Figure label="Best Trade">
          <Money value={of('bestTrade')} coloured />
        </Figure>
        <Figure label="Worst Trade">
          <Money value={of('worstTrade')} coloured />
        </Figure>
      </dl>
    </div>
  );
}
