import { useState } from 'react';
import type { DetailedTrade } from '../../../shared/trading-performance';
import { Badge, Money, Panel, Switch, Table, type Column } from '../../foundation/ui';
import { formatOrderPrice } from '../order-prices';
import { countFills, groupFills, timesOf } from './group-fills';
import { dayLabel } from './labels';

/** A trade's number of fills and duration. */
function fillNote(trade: DetailedTrade): string {
  const [firstTime, lastTime] = timesOf(trade);
  const isTimed = firstTime !== null && lastTime !== null;
  return `${countFills(trade)} fills${isTimed ? ` · ${((lastTime - firstTime) / 1000).toFixed(1)}s` : ''}`;
}

function columnsFor(isGrouped: boolean): Column<DetailedTrade>[] {
  return [
    {
      key: 'time',
      title: 'Time',
      cell: (row) => (
        <div className="figure py-1 font-mono text-sm leading-tight">
          {row.dateTime.slice(row.dateTime.indexOf(' ') + 1)}
          {isGrouped && countFills(row) > 1 && (
            <div className="text-xs text-muted">{fillNote(row)}</div>
          )}
        </div>
      ),
    },
    {
      key: 'symbol',
      title: 'Symbol',
      cell: ({ symbol }) => <span className="figure font-semibold">{symbol}</span>,
    },
    {
      key: 'side',
      title: 'Side',
      cell: ({ side }) => <Badge tone={side === 'SELL' ? 'loss' : 'gain'}>{side}</Badge>,
    },
    {
      key: 'quantity',
      title: 'Qty',
      figures: true,
      cell: ({ absQuantity }) => absQuantity.toLocaleString('en-US'),
    },
    {
      key: 'price',
      title: 'Price',
      figures: true,
      cell: ({ price, isEstimated }) => (
        <>
          {formatOrderPrice(price)}
          {isEstimated && (
            <div
              title="Filled while Nimbrel wasn't connected. The price is that of the order."
              className="text-xs text-muted"
            >
              estimated
            </div>
          )}
        </>
      ),
    },
    {
      key: 'net',
      title: 'Net',
      figures: true,
      cell: ({ netPnl }) => <Money value={netPnl} form="signed" coloured />,
    },
  ];
}

interface ExecutionsCardProps {
  trades: DetailedTrade[];
  date: string;
}

/** The day's trades in chronological order. */
export function ExecutionsCard({ trades, date }: ExecutionsCardProps) {
  const [isGrouped, setGrouped] = useState(true);
  const rows = isGrouped ? groupFills(trades) : trades;
  return (
    <Panel
      flush
      title={`Executions (${rows.length})`}
      note={`${isGrouped ? 'Fills grouped within 5s windows' : 'One row per order'} · ${dayLabel(date)} ET`}
      actions={
        <Switch
          label="Aggregate fills"
          checked={isGrouped}
          onChange={setGrouped}
          className="pe-2 text-sm text-soft"
        />
      }
    >
      <Table
        label="Executions"
        columns={columnsFor(isGrouped)}
        rows={rows}
        rowKey={({ tradeId }) => tradeId}
        empty={<p className="py-6 text-center text-muted">No executions for this session.</p>}
        className="max-h-[360px]"
      />
    </Panel>
  );
}
