import { ChevronLeft, ChevronRight } from 'lucide-react';
import { absentFigure, formatCount, formatPercent } from '../../foundation/format';
import { Badge, IconButton, Money, SelectField } from '../../foundation/ui';
import { EquitySparkline } from './equity-sparkline';
import { monthLabel } from './labels';
import type { MonitorProps } from './monitor-store';

/** The month's net P&L, with buttons to the previous and next month. */
export function MonthBand({ state, store }: MonitorProps) {
  const { totals, daily = [] } = state.monthly ?? {};
  const countDays = (sign: number) =>
    daily.filter(({ netPnl }) => Math.sign(netPnl) === sign).length;
  return (
    <section
      aria-label={monthLabel(state)}
      className="grid grid-cols-[auto_minmax(0,1fr)_auto] items-center gap-8 rounded-lg border border-line bg-card px-6 py-5 shadow-card"
    >
      <div>
        <p className="text-sm text-muted">
          <bdi>{monthLabel(state)}</bdi> · Net P&amp;L
        </p>
        <Money
          value={totals?.netPnl ?? 0}
          form="signed"
          coloured
          className="mt-1 block text-4xl font-semibold tracking-tight"
        />
        <div className="mt-3 flex gap-1.5">
          <Badge tone="violet">{formatCount(totals?.closingTrades, 'closed trade')}</Badge>
          <Badge tone={(totals?.winRate ?? 0) >= 50 ? 'gain' : 'warn'}>
            {formatPercent(totals?.winRate)} win
          </Badge>
          <Badge tone="gain">{countDays(1)} green</Badge>
          <Badge tone="loss">{countDays(-1)} red</Badge>
        </div>
      </div>
      <EquitySparkline daily={daily} height={72} />
      <MonthNavigation state={state} store={store} />
    </section>
  );
}

function MonthNavigation({ state, store }: MonitorProps) {
  const { monthly, selectedMonth } = state;
  const months = monthly?.availableMonths ?? [];
  return (
    <div className="flex items-center gap-1">
      <IconButton
        label="Previous month"
        disabled={!monthly?.previousMonth}
        onClick={() => void store.stepMonth('older')}
      >
        <ChevronLeft size={16} />
      </IconButton>
      {months.length > 0 ? (
        <SelectField
          label="Month"
          labelHidden
          value={selectedMonth}
          onChange={(month) => void store.chooseMonth(month)}
          options={months.map((month) => ({ value: month, label: month }))}
          className="figure w-28"
        />
      ) : (
        <span className="figure rounded-sm border border-line px-3 py-1.5 text-soft">
          {selectedMonth || absentFigure}
        </span>
      )}
      <IconButton
        label="Next month"
        disabled={!monthly?.nextMonth}
        onClick={() => void store.stepMonth('newer')}
      >
        <ChevronRight size={16} />
      </IconButton>
    </div>
  );
}
