/*
 * Lays out the filtered scan rows as a table, one column per aspect of a stock. The caller passes
 * the rows already filtered, while the selection comes from the store. Small cell components and
 * the shared figure helpers turn raw values into text and colour, with a dash where a figure is
 * missing. Selecting a row opens its symbol through the store, and the selected key then comes
 * back to mark that row.
 */
import { ListPlus } from 'lucide-react';
import {
  absentFigure,
  formatMoney,
  formatSignedPercent,
  isFigure,
} from '../../../foundation/format';
import { useStore } from '../../../foundation/store';
import { changeColor, classNames, IconButton, Table, type Column } from '../../../foundation/ui';
import { AlertLevelDot, EtfTag, SignalBadge } from '../badges';
import {
  formatCompactNumber,
  formatFigure,
  rsiColor,
  scoreTextTone,
  volumeRatioColor,
} from '../figures';
import { addToWatchlist, openSymbol, type ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';
import type { ScanResult } from '../types';

/**
 * The company name sits in a bdi element, so its own text direction can't disturb the layout
 * around it.
 */
function SymbolCell({ row }: { row: ScanResult }) {
  return (
    <div className="flex items-center gap-3 py-1.5">
      <AlertLevelDot level={row.alertLevel} />
      <div className="flex flex-col items-start">
        <span className="flex items-center gap-2">
          <span className="figure font-semibold">{row.symbol}</span>
          <EtfTag quoteType={row.quoteType} />
        </span>
        <bdi className="max-w-56 truncate text-xs text-muted">{row.name}</bdi>
      </div>
    </div>
  );
}

/**
 * Takes finished text, so each column chooses its own formats. The colour applies to the lower
 * figure only.
 */
function TwoFigures({ main, below, color }: { main: string; below: string; color: string }) {
  return (
    <div className="flex flex-col items-start">
      <span className="figure">{main}</span>
      <span className={classNames('figure text-xs', color)}>{below}</span>
    </div>
  );
}

/** Shows the price's position between the day's low and high. */
function DayRangeBar({ row: { dayLow, dayHigh, price, change } }: { row: ScanResult }) {
  // All three figures are needed to place the dot, so one missing value turns the whole bar into a
  // dash.
  if (!isFigure(dayLow) || !isFigure(dayHigh) || !isFigure(price)) return absentFigure;
  // With a low of 10 and a high of 20, a price of 15 gives 50%. A day without a range is centred,
  // which also avoids dividing by zero. A price of 22 gives 120%, which the clamp in the style
  // holds at the right end.
  const percent = dayHigh > dayLow ? ((price - dayLow) / (dayHigh - dayLow)) * 100 : 50;
  return (
    <div
      title={`${formatMoney(dayLow)} — ${formatMoney(dayHigh)}`}
      className={classNames('relative h-1 w-24 rounded-full bg-track', changeColor(change))}
    >
      <span
        className="absolute -top-0.5 -ml-1 size-2 rounded-full bg-current"
        style={{ left: `clamp(0%, ${percent}%, 100%)` }}
      />
    </div>
  );
}

/**
 * Rows are expected to be non-empty: the view mounts the grid only then and shows its own message
 * otherwise.
 */
export function ResultsGrid({ store, rows }: { store: ScannerStore; rows: ScanResult[] }) {
  const strings = useScannerStrings();
  const selectedSymbol = useStore(store, (state) => state.selectedSymbol);
  // Built during render because the titles follow the current language and one cell needs the
  // store.
  const columns: Column<ScanResult>[] = [
    { key: 'symbol', title: strings.symbol, cell: (row) => <SymbolCell row={row} /> },
    {
      key: 'price',
      title: strings.price,
      // The text shows the percentage, but the colour is taken from the absolute change.
      cell: (row) => (
        <TwoFigures
          main={formatMoney(row.price)}
          below={formatSignedPercent(row.changePercent)}
          color={changeColor(row.change)}
        />
      ),
    },
    {
      key: 'volume',
      title: strings.volume,
      // The ratio below the volume carries an x and is highlighted from 2 upwards.
      cell: (row) => (
        <TwoFigures
          main={formatCompactNumber(row.volume)}
          below={formatFigure(row.volumeRatio, 1, 'x')}
          color={volumeRatioColor(row.volumeRatio)}
        />
      ),
    },
    {
      key: 'rsi',
      title: 'RSI',
      // A missing RSI appears as an uncoloured dash.
      cell: ({ indicators: { rsi } }) => (
        <span className={classNames('figure', rsiColor(rsi))}>{formatFigure(rsi)}</span>
      ),
    },
    { key: 'range', title: strings.range, cell: (row) => <DayRangeBar row={row} /> },
    {
      key: 'score',
      title: strings.score,
      // Tone and text both work from the raw score, and the tone rounds it first.
      cell: ({ opportunityScore: score }) => (
        <span className={classNames('figure font-semibold', scoreTextTone(score))}>
          {formatFigure(score)}
        </span>
      ),
    },
    { key: 'signal', title: strings.signal, cell: (row) => <SignalBadge signal={row.signal} /> },
    {
      key: 'add',
      title: '',
      // The column has no title, so the button's label is what names the action.
      cell: ({ symbol }) => (
        <IconButton
          label={strings.watchlist}
          onClick={() => addToWatchlist(store, symbol, strings)}
        >
          <ListPlus size={16} />
        </IconButton>
      ),
    },
  ];
  // Row keys and the selected key are both symbols. A symbol occurring twice would give two rows
  // the same key.
  return (
    <Table
      label={strings.scanner}
      columns={columns}
      rows={rows}
      rowKey={({ symbol }) => symbol}
      empty={null}
      selectedKey={selectedSymbol}
      onSelect={({ symbol }) => openSymbol(store, symbol)}
      className="[&_:is(th,td)]:text-start [&_td:last-child]:w-0 [&_tr:nth-child(even)_td]:bg-white/1.5"
    />
  );
}
