import { CandlestickChart, ChartArea, ChartLine, type LucideIcon } from 'lucide-react';
import type { PriceChartType } from '../../foundation/charts';
import { useI18n } from '../../foundation/i18n';
import { Button, EmptyState, IconButton } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { useStore } from '../desk/store';

const barSizes = [
  ['1m', '1 min'],
  ['2m', '2 mins'],
  ['5m', '5 mins'],
  ['15m', '15 mins'],
  ['30m', '30 mins'],
  ['60m', '1 hour'],
] as const;

const chartTypes: [PriceChartType, LucideIcon][] = [
  ['candle', CandlestickChart],
  ['mountain', ChartArea],
  ['line', ChartLine],
];

function ChartToolbar() {
  const { t } = useI18n();
  const { chart } = useDesk();
  const barSize = useStore(chart, (state) => state.barSize);
  const type = useStore(chart, (state) => state.type);
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-1 border-b border-line px-2 py-1.5">
      <div className="flex" dir="ltr">
        {barSizes.map(([label, size]) => (
          <Button
            key={size}
            size="small"
            tone="quiet"
            aria-pressed={size === barSize}
            onClick={() => chart.set({ barSize: size })}
          >
            {label}
          </Button>
        ))}
      </div>
      <div className="flex">
        {chartTypes.map(([name, Icon]) => (
          <IconButton
            key={name}
            size="small"
            label={t(`watchlist.chartType.${name}`)}
            aria-pressed={name === type}
            onClick={() => chart.set({ type: name })}
          >
            <Icon size={15} />
          </IconButton>
        ))}
      </div>
    </div>
  );
}

/** The selected symbol's chart under its tools. */
export function ChartCard() {
  const { t } = useI18n();
  return (
    <section className="flex h-[600px] shrink-0 flex-col overflow-clip rounded-md border border-line bg-card shadow-card">
      <ChartToolbar />
      <div className="min-h-0 flex-1">
        {/* The live chart stands here. */}
        <EmptyState title={t('watchlist.chart.loading')} className="h-full" />
      </div>
    </section>
  );
}
