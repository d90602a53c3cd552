/*
 * Shows one symbol's price, ranges, volume and AI view, combining live figures from the props with
 * a research snapshot from the symbol's store. Mounting opens that store, which loads the data
 * unless it is fresh, and each change in it renders the panel again. A live figure wins, and the
 * snapshot's is used where the prop is null or undefined. The panel keeps no state of its own, so
 * data and errors survive an unmount in the store.
 */
import { ChevronRight } from 'lucide-react';
import { useLayoutEffect } from 'react';
import {
  absentFigure,
  formatFixed,
  formatSignedFixed,
  formatSignedPercent,
  isFigure,
  type Figure,
} from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { formatCompactVolume } from '../../foundation/stock-analysis';
import { useStore } from '../../foundation/store';
import { Button, classNames, FigureTile } from '../../foundation/ui';
import { AiView, type LocalAiView } from './ai-view';
import { RangeBar } from './range-bar';
import { loadSnapshot, openSnapshot, snapshotStoreOf } from './snapshot-stores';

interface WatchlistSnapshotPanelProps {
  symbol: string;
  lastPrice: Figure;
  change: Figure;
  changePercent: Figure;
  /** This and the next three fall back to the research snapshot's. */
  previousClose: Figure;
  volume: Figure;
  /** Whether the regular session has ended: until then, the volume is only a part of a day's. */
  isDayOver: boolean;
  sessionHigh: Figure;
  sessionLow: Figure;
  /**
   * Has no fallback: the tile shows the absent figure until there is a live value.
   */
  sessionOpen: Figure;
  /**
   * Computed by the caller and handed on to `AiView` unchanged, as is `buildContext`.
   */
  aiView: LocalAiView | null;
  /** Returns null while live data is still loading. */
  buildContext: () => object | null;
  onViewFullFundamentals: (symbol: string) => void;
}

const formatSnapshotNumber = (value: Figure) =>
  isFigure(value) ? formatFixed(value) : absentFigure;

interface VolumeTileProps {
  volume: Figure;
  average: Figure;
  isDayOver: boolean;
}

/**
 * Shows the volume and, below it, how it compares with the average. The warning colour needs a
 * finished day, since the volume of half a session is normally below a full day's: 0.80x is plain
 * during the session and coloured as a loss after it.
 */
function VolumeTile({ volume, average, isDayOver }: VolumeTileProps) {
  const { t } = useI18n();
  // An average of zero counts as none, which avoids dividing by it and hides the whole comparison.
  const hasAverage = isFigure(average) && average > 0;
  // Null if the volume is missing. The average is then still shown, without a ratio in brackets.
  const ratio = hasAverage && isFigure(volume) ? volume / average : null;
  const ratioText = ratio === null ? '' : ` (${formatFixed(ratio)}x)`;
  return (
    <FigureTile
      label={t('watchlistSnapshot.volume')}
      value={isFigure(volume) ? formatCompactVolume(volume) : absentFigure}
    >
      {hasAverage && (
        <span className={isDayOver && ratio !== null && ratio < 1 ? 'text-loss' : undefined}>
          {t('watchlistSnapshot.vsAverageVolume', {
            value: formatCompactVolume(average) + ratioText,
          })}
        </span>
      )}
    </FigureTile>
  );
}

/**
 * Only the change decides whether anything is shown and in which colour. Zero takes the gain
 * colour, and the percent is left to its formatter even if it is absent.
 */
function Change({ change, percent }: { change: Figure; percent: Figure }) {
  if (!isFigure(change)) return <span className="text-muted">{absentFigure}</span>;
  return (
    <span className={classNames('figure text-sm', change < 0 ? 'text-loss' : 'text-gain')}>
      {formatSignedFixed(change)} ({formatSignedPercent(percent)})
    </span>
  );
}

/** The key data of one symbol: price, ranges, volume and the AI view. */
export function WatchlistSnapshotPanel(props: WatchlistSnapshotPanelProps) {
  const { symbol, lastPrice } = props;
  const { t } = useI18n();
  // The store is looked up on each render, so a new symbol shows its own cached data at once and
  // never the previous symbol's.
  const { facts, isLoading, hasLoadFailed } = useStore(snapshotStoreOf(symbol));
  // A layout effect runs before the browser paints, so a stale AI view is dropped before it can be
  // seen. The function that `openSnapshot` returns is the cleanup: on a change of symbol, it
  // clears the old symbol's error before the new one is opened.
  useLayoutEffect(() => openSnapshot(symbol), [symbol]);

  // Undefined until the first load succeeds. A failed reload keeps the earlier facts, so the
  // figures stay on screen beside the Retry button.
  const market = facts?.snapshot.market.snapshot;
  // The service returns the symbol if it has no company name.
  const name = facts?.snapshot.company.name.trim();
  // False if the name only repeats the symbol, and undefined before there are facts. Both let the
  // header fall through to the loading text, which shows only during a load. Just the name is put
  // in capitals, so the comparison expects a symbol that already is.
  const companyName = name?.toUpperCase() !== symbol && name;
  return (
    <div className="flex flex-col gap-5 p-4">
      <header className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <h2 className="text-xl font-semibold">
            <span className="figure">{symbol}</span>
          </h2>
          <p className="min-h-4.5 truncate text-sm text-muted">
            <bdi>{companyName || (isLoading && t('watchlistSnapshot.loading'))}</bdi>
          </p>
        </div>
        <div className="flex flex-col items-end">
          <span className="figure text-xl font-semibold">{formatSnapshotNumber(lastPrice)}</span>
          <Change change={props.change} percent={props.changePercent} />
        </div>
      </header>
      <section className="flex flex-col gap-3">
        <div className="flex h-6 items-center justify-between">
          <h3 className="font-semibold">{t('watchlistSnapshot.marketSnapshot')}</h3>
          {hasLoadFailed && (
            <Button
              size="small"
              title={t('watchlistSnapshot.error.loadSnapshot')}
              onClick={() => void loadSnapshot(symbol, true)}
            >
              {t('watchlistSnapshot.retry')}
            </Button>
          )}
        </div>
        <div dir="ltr" className="flex flex-col gap-3">
          <RangeBar
            label={t('watchlistSnapshot.dayRange')}
            low={props.sessionLow ?? market?.dayLow}
            high={props.sessionHigh ?? market?.dayHigh}
            current={lastPrice}
          />
          <RangeBar
            label={t('watchlistSnapshot.week52Range')}
            low={market?.low52Week}
            high={market?.high52Week}
            current={lastPrice}
          />
        </div>
        <div className="grid grid-cols-2 gap-2">
          <VolumeTile
            volume={props.volume ?? market?.volume}
            average={market?.avgVolume}
            isDayOver={props.isDayOver}
          />
          <FigureTile
            label={t('watchlistSnapshot.open')}
            value={formatSnapshotNumber(props.sessionOpen)}
          />
          <FigureTile
            label={t('watchlistSnapshot.previousClose')}
            value={formatSnapshotNumber(props.previousClose ?? market?.previousClose)}
          />
          <FigureTile
            label={t('watchlistSnapshot.beta')}
            value={formatSnapshotNumber(facts?.beta)}
          />
        </div>
      </section>
      <AiView symbol={symbol} view={props.aiView} buildContext={props.buildContext} />
      <Button
        icon={<ChevronRight size={14} className="rtl:-scale-x-100" />}
        onClick={() => props.onViewFullFundamentals(symbol)}
        className="flex-row-reverse"
      >
        {t('watchlistSnapshot.viewFullFundamentals')}
      </Button>
    </div>
  );
}
