import type { TradeAggregate } from '../../../shared/trading-performance';
import { formatInteger, formatPercent } from '../../foundation/format';
import { FigureTile, Money } from '../../foundation/ui';

/** The month's eight key figures; missing ones count as 0. */
export function MonthFigures({ totals }: { totals: TradeAggregate | undefined }) {
  const of = (name: keyof TradeAggregate) => totals?.[name] ?? 0;
  return (
    <div className="@container">
      <div className="grid grid-cols-4 gap-2 @min-[1256px]:grid-cols-8">
        <FigureTile label="Gross P&L" value={<Money value={of('grossPnl')} coloured />} />
        <FigureTile label="Avg Winner" value={<Money value={of('avgWinner')} coloured />} />
        <FigureTile label="Avg Loser" value={<Money value={of('avgLoser')} coloured />} />
        <FigureTile
          label="Risk / Trade"
          color="text-warn"
          value={<Money value={Math.abs(of('riskPerTrade'))} />}
        >
          {formatPercent(totals?.riskPercent)}
        </FigureTile>
        <FigureTile
          label="Avg Position"
          color="text-info"
          value={<Money value={of('averagePositionSize')} />}
        >
          {formatInteger(totals?.averagePositionShares)} sh
        </FigureTile>
        <FigureTile
          label="Commissions"
          color="text-soft"
          value={<Money value={Math.abs(of('commissions'))} />}
        />
        <FigureTile label="Best Trade" value={<Money value={of('bestTrade')} coloured />} />
        <FigureTile label="Worst Trade" value={<Money value={of('worstTrade')} coloured />} />
      </div>
    </div>
  );
}
