/*
 * Turns a summary of the scanned rows into a line of bullish and bearish counts followed by chips
 * for the standout rows. The summary already holds the chosen rows, so this code only picks a
 * label, a formatted figure and a colour for each. A click on a chip hands its symbol to the
 * caller, which decides what opening means.
 */
import { formatSignedPercent } from '../../../foundation/format';
import { Button, changeColor, classNames } from '../../../foundation/ui';
import { formatFigure, scoreTextTone } from '../figures';
import type { RowSummary } from '../refine';
import { useScannerStrings } from '../strings';

/**
 * The metric arrives formatted, because each chip shows a different kind of figure.
 */
interface ScanHighlightChipProps {
  label: string;
  symbol: string;
  metric: string;
  color: string;
  onOpen: (symbol: string) => void;
}

function ScanHighlightChip({ label, symbol, metric, color, onOpen }: ScanHighlightChipProps) {
  return (
    <Button size="small" onClick={() => onOpen(symbol)}>
      <span className="flex gap-1.5">
        <span className="font-normal text-muted">{label}</span>
        <span className="figure">{symbol}</span>
        <span className={classNames('figure', color)}>{metric}</span>
      </span>
    </Button>
  );
}

interface HighlightsProps {
  summary: RowSummary;
  onOpen: (symbol: string) => void;
}

/**
 * The counts and chips describe whatever rows the summary was built from. No filter is applied
 * here.
 */
export function Highlights({ summary, onOpen }: HighlightsProps) {
  const strings = useScannerStrings();
  const { bullish, bearish, topScore, topMover, topVolume, oversold } = summary;
  // An entry is undefined when no row qualified for it, for example when no RSI is low enough. The
  // top mover is chosen by the size of its change but shown with its sign, so a fall of 7% beats a
  // rise of 5% and reads as a fall.
  const chips = [
    topScore && {
      label: strings.topScore,
      symbol: topScore.symbol,
      metric: formatFigure(topScore.opportunityScore),
      color: scoreTextTone(topScore.opportunityScore),
    },
    topMover && {
      label: strings.topMover,
      symbol: topMover.symbol,
      metric: formatSignedPercent(topMover.changePercent, 1),
      color: changeColor(topMover.changePercent),
    },
    topVolume && {
      label: strings.volume,
      symbol: topVolume.symbol,
      metric: formatFigure(topVolume.volumeRatio, 1, 'x'),
      color: 'text-warn',
    },
    oversold && {
      label: strings.oversold,
      symbol: oversold.symbol,
      metric: `RSI ${formatFigure(oversold.indicators.rsi)}`,
      color: 'text-info',
    },
  ];
  // Undefined entries render nothing. The label serves as the key, so the four labels must differ
  // in every language.
  return (
    <div className="flex flex-wrap items-center gap-2">
      <p className="me-2 text-sm text-muted">
        <span className="text-gain">
          {bullish} {strings.bullish}
        </span>{' '}
        ·{' '}
        <span className="text-loss">
          {bearish} {strings.bearish}
        </span>
      </p>
      {chips.map(
        (chip) => chip && <ScanHighlightChip key={chip.label} {...chip} onOpen={onOpen} />,
      )}
    </div>
  );
}
