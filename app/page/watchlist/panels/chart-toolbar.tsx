import {
  CandlestickChart,
  ChartArea,
  ChartLine,
  GitCompareArrows,
  Plus,
  ScanSearch,
  X,
  type LucideIcon,
} from 'lucide-react';
import { useState, type SubmitEvent } from 'react';
import { normalizeSymbol, replaceSlash } from '../../../shared/symbols';
import type { PriceChartType } from '../../foundation/charts';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Button, IconButton, TextField } from '../../foundation/ui';
import { compareWith } from '../chart-data/comparison';
import { useDesk } from '../desk/desk';
import { launchStockAnalysis, useAnalyses } from './stock-analysis';

const barSizes = [
  [1, '1 min'],
  [2, '2 mins'],
  [5, '5 mins'],
  [15, '15 mins'],
  [30, '30 mins'],
  [60, '1 hour'],
] as const;

const chartTypes: [PriceChartType, LucideIcon][] = [
  ['candle', CandlestickChart],
  ['mountain', ChartArea],
  ['line', ChartLine],
];

function ViewButtons() {
  const { t } = useI18n();
  const { chart } = useDesk();
  const barSize = useStore(chart, (state) => state.barSize);
  const type = useStore(chart, (state) => state.type);
  return (
    <>
      <div className="flex">
        {barSizes.map(([count, size]) => (
          <Button
            key={size}
            size="small"
            tone="quiet"
            aria-pressed={size === barSize}
            onClick={() => chart.set({ barSize: size })}
          >
            {t('common.minutes', { count })}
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
    </>
  );
}

function AnalyzeButton() {
  const { t } = useI18n();
  const desk = useDesk();
  const isChartLoading = useStore(desk.chart, (state) => state.isLoading);
  const symbol = useStore(desk.list, (state) => state.selectedSymbol);
  const { loading = false, statusText, error } = useAnalyses(desk)[symbol ?? ''] ?? {};
  const label = error ? 'stockAnalysis.launch.retry' : 'watchlistSnapshot.analyze';
  return (
    <Button
      size="small"
      icon={<ScanSearch size={14} />}
      title={error ?? statusText ?? t('stockAnalysis.launch.title')}
      busy={loading}
      disabled={isChartLoading}
      onClick={() => launchStockAnalysis(desk, t)}
      className={error ? 'text-loss' : undefined}
    >
      {t(loading ? 'stockAnalysis.refresh.analyzing' : label)}
    </Button>
  );
}

/** The compared symbol in the color of its line, which the user can change. */
function ComparisonChip({ symbol }: { symbol: string }) {
  const { t } = useI18n();
  const desk = useDesk();
  const color = useStore(desk.comparison, (state) => state.color);
  return (
    <span
      style={{ color }}
      className="flex h-6 items-center gap-1.5 rounded-full border border-current/35 bg-current/12 ps-1.5 pe-0.5 text-sm font-medium"
    >
      <input
        type="color"
        value={color}
        title={t('watchlist.changeLineColor')}
        aria-label={t('watchlist.changeComparisonLineColor')}
        onChange={(event) => desk.comparison.set({ color: event.target.value })}
        className="size-3.5 cursor-pointer appearance-none rounded-full [&::-webkit-color-swatch]:rounded-full [&::-webkit-color-swatch]:border-0 [&::-webkit-color-swatch-wrapper]:p-0"
      />
      <span className="figure">{symbol}</span>
      <button
        type="button"
        aria-label={t('watchlist.removeComparison', { symbol })}
        onClick={() => compareWith(desk, null)}
        className="grid size-5 place-items-center rounded-full hover:bg-current/15"
      >
        <X size={12} />
      </button>
    </span>
  );
}

function CompareField() {
  const { t } = useI18n();
  const desk = useDesk();
  const selectedSymbol = useStore(desk.list, (state) => state.selectedSymbol);
  const [text, setText] = useState('');
  const symbol = normalizeSymbol(replaceSlash(text));

  function compare(event: SubmitEvent) {
    event.preventDefault();
    if (!symbol || !selectedSymbol) return;
    if (symbol === selectedSymbol) {
      desk.comparison.set({ problem: 'same' });
      return;
    }
    compareWith(desk, symbol);
  }

  return (
    <form onSubmit={compare} className="flex items-center gap-1">
      <GitCompareArrows size={14} aria-hidden className="text-muted" />
      <TextField
        label={t('watchlist.comparePlaceholder')}
        labelHidden
        placeholder={t('watchlist.comparePlaceholder')}
        value={text}
        onChange={(typed) => setText(typed.toUpperCase())}
        autoComplete="off"
        spellCheck={false}
        className="w-24 [&_input]:h-6 [&_input]:px-2 [&_input]:text-sm"
      />
      <IconButton
        type="submit"
        size="small"
        label={t('watchlist.addComparisonSymbol')}
        disabled={!symbol || !selectedSymbol}
      >
        <Plus size={14} />
      </IconButton>
    </form>
  );
}

export function ChartToolbar() {
  const { comparison, list } = useDesk();
  const comparedSymbol = useStore(comparison, (state) => state.symbol);
  const hasSelection = useStore(list, (state) => state.selectedSymbol !== null);
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1 border-b border-line px-2 py-1.5">
      <ViewButtons />
      <div className="ms-auto flex items-center gap-2">
        {comparedSymbol ? <ComparisonChip symbol={comparedSymbol} /> : <CompareField />}
        {hasSelection && <AnalyzeButton />}
      </div>
    </div>
  );
}
