import { useState } from 'react';
import { etTimeOf } from '../../../shared/market-time';
import type { BacktestTrade } from '../../../shared/python-strategies';
import { absentFigure, formatEtDay, isFigure } from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { Button, Table, type Column } from '../../foundation/ui';
import { SignedUsd } from '../common/stat-cell';

/** `May 03 09:45 @ 12.50`, in Eastern Time. */
function describeFill(date: string, price: number): string {
  const clock = etTimeOf(date)?.slice(0, 5);
  const time = clock ? `${formatEtDay(Date.parse(date))} ${clock}` : absentFigure;
  return isFigure(price) ? `${time} @ ${price.toFixed(2)}` : time;
}

export function TradesTable({ trades }: { trades: BacktestTrade[] }) {
  const { t } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  const columns: Column<BacktestTrade>[] = [
    {
      key: 'side',
      title: t('strategyLab.backtest.col.side'),
      cell: ({ side }) => side.toUpperCase(),
    },
    {
      key: 'qty',
      title: t('strategyLab.backtest.col.qty'),
      figures: true,
      cell: ({ quantity }) => quantity,
    },
    {
      key: 'entry',
      title: t('strategyLab.backtest.col.entry'),
      cell: ({ entryDate, entryPrice }) => describeFill(entryDate, entryPrice),
    },
    {
      key: 'exit',
      title: t('strategyLab.backtest.col.exit'),
      cell: ({ exitDate, exitPrice }) => describeFill(exitDate, exitPrice),
    },
    {
      key: 'pnl',
      title: t('strategyLab.perf.netPnl'),
      figures: true,
      cell: ({ pnl }) => <SignedUsd amount={pnl} />,
    },
    { key: 'reason', title: t('strategyLab.backtest.col.reason'), cell: ({ reason }) => reason },
  ];
  return (
    <>
      <Button
        size="small"
        className="self-start"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {isOpen
          ? t('strategyLab.backtest.tradesToggleHide')
          : t('strategyLab.backtest.tradesToggle', { count: trades.length })}
      </Button>
      {isOpen && (
        <div dir="ltr">
          <Table
            label={t('strategyLab.perf.trades')}
            columns={columns}
            rows={trades}
            // A strategy holds one position at a time.
            rowKey={({ entryDate, exitDate }) => `${entryDate} ${exitDate}`}
            empty={null}
            className="max-h-64 rounded-sm border border-line text-sm tabular-nums"
          />
        </div>
      )}
    </>
  );
}
