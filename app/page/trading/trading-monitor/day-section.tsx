/*
 * Lays out one trading day, with totals and a table of symbols, and a candle chart beside them
 * when the state calls for one. The chart reads the monitor's state, whereas the totals and the
 * table read the summary reply, so the two halves can be filled at different times. Everything
 * here is display only; the one action is opening the chart page in a new tab.
 */
import type {
  DailySymbolSummary,
  SymbolMetrics,
  TradingPerformanceSummaryReply,
} from '../../../shared/trading-performance';
import { formatCompactUsd, formatPercent } from '../../foundation/format';
import {
  Badge,
  classNames,
  FigureTile,
  Money,
  Panel,
  Table,
  type Column,
} from '../../foundation/ui';
import { dayLabel, scopeLabel } from './labels';
import { hasChart, type MonitorState } from './monitor-store';
import { SessionCandleChart } from './session-candle-chart';

/** Opens the same day on the chart page, which has all the tools. */
function openFullChart(symbol: string, date: string): void {
  // URLSearchParams escapes characters in the symbol that have a meaning in a URL, such as & or a
  // space. With noopener the new tab gets no reference back to this window.
  window.open(`/chart?${new URLSearchParams({ symbol, date }).toString()}`, '_blank', 'noopener');
}

interface DaySectionProps {
  state: MonitorState;
  summary: TradingPerformanceSummaryReply;
}

/** One trading day: its chart if a symbol is selected, its totals, and its symbols. */
export function DaySection({ state, summary }: DaySectionProps) {
  const { selectedSymbol, selectedDate, dayBars, chartBarSize, chartError } = state;
  // One flag decides both the two-column grid and the chart itself, so no empty column is left
  // when there is no chart. A chart error is shown inside that column and therefore only together
  // with the chart.
  const showsChart = hasChart(state);
  return (
    <div
      className={classNames(
        'grid items-start gap-4',
        showsChart && 'grid-cols-[minmax(0,1.55fr)_minmax(0,1fr)]',
      )}
    >
      {showsChart && (
        <div>
          <SessionCandleChart
            data={dayBars}
            symbol={scopeLabel(selectedSymbol)}
            date={dayLabel(selectedDate)}
            loading={state.dayLoading}
            subtitle={chartBarSize === null ? undefined : `${chartBarSize} · Market data`}
            onFullScreen={() => openFullChart(selectedSymbol, selectedDate)}
            height={400}
          />
          {chartError && (
            <p role="alert" className="mt-2 text-loss">
              {chartError}
            </p>
          )}
        </div>
      )}
      <div className="grid gap-4">
        <DailySnapshot figures={summary.symbolSummary} date={summary.date ?? ''} />
        <SymbolOverview symbols={summary.symbolOverview} />
      </div>
    </div>
  );
}

/**
 * Figures are null when the summary has no totals for the day; the panel then keeps its layout and
 * shows zeros.
 */
function DailySnapshot({ figures, date }: { figures: SymbolMetrics | null; date: string }) {
  // Reads one metric, with 0 in place of a missing one. The type excludes 'symbol', the field that
  // isn't a figure. With no figures the win rate is 0, which falls below 50 and takes the warning
  // colour.
  const of = (name: Exclude<keyof SymbolMetrics, 'symbol'>) => figures?.[name] ?? 0;
  return (
    <Panel title="Daily Snapshot" note={<Badge tone="info">{dayLabel(date)}</Badge>}>
      <div className="grid grid-cols-2 gap-2">
        <FigureTile label="Realized P&L" value={<Money value={of('realizedPnl')} coloured />} />
        <FigureTile label="Net P&L" value={<Money value={of('netPnl')} coloured />} />
        <FigureTile
          label="Commissions"
          color="text-soft"
          value={<Money value={of('commissions')} />}
        />
        <FigureTile
          label="Win Rate"
          color={of('winRate') >= 50 ? 'text-gain' : 'text-warn'}
          value={formatPercent(of('winRate'))}
        />
        <FigureTile label="Avg Trade" value={<Money value={of('avgTradePnl')} coloured />} />
        <FigureTile
          label="Best / Worst"
          color="text-soft"
          value={`${formatCompactUsd(of('bestTrade'))} / ${formatCompactUsd(of('worstTrade'))}`}
        />
      </div>
    </Panel>
  );
}

/**
 * Kept outside the component, so the same array is passed on every render. Each cell receives the
 * whole row and picks the fields it needs.
 */
const symbolColumns: Column<DailySymbolSummary>[] = [
  {
    key: 'symbol',
    title: 'Sym',
    cell: ({ symbol }) => <span className="figure font-semibold">{symbol}</span>,
  },
  {
    key: 'net',
    title: 'Net',
    figures: true,
    cell: ({ netPnl }) => <Money value={netPnl} form="compact" coloured />,
  },
  {
    key: 'orders',
    title: 'Orders',
    figures: true,
    cell: ({ totalExecutions }) => totalExecutions,
  },
  {
    key: 'winRate',
    title: 'Win',
    figures: true,
    // The colour is chosen from the unrounded rate, while the text has no decimals: 49.6 stays
    // muted however it is printed. Rates are on a scale of 0 to 100, not fractions.
    cell: ({ winRate }) => (
      <span className={winRate >= 50 ? 'text-gain' : 'text-muted'}>
        {formatPercent(winRate, 0)}
      </span>
    ),
  },
  {
    key: 'average',
    title: 'Avg',
    figures: true,
    cell: ({ avgTradePnl }) => <Money value={avgTradePnl} form="compact" coloured />,
  },
];

/**
 * The symbol serves as the row key, so each symbol may occur only once in the list. An empty list
 * shows the message in place of rows.
 */
function SymbolOverview({ symbols }: { symbols: DailySymbolSummary[] }) {
  return (
    <Panel flush title="Symbol Overview" note="Sorted by net P&L">
      <Table
        label="Symbol Overview"
        columns={symbolColumns}
        rows={symbols}
        rowKey={({ symbol }) => symbol}
        empty={<p className="py-6 text-center text-muted">No symbols traded.</p>}
        className="max-h-[220px]"
      />
    </Panel>
  );
}
