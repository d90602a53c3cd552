/*
 * Lets the user choose a period and an amount, runs a backtest of the strategy and displays its
 * result. The panel owns the inputs and the running state, but the finished run belongs to the
 * parent: it leaves through `onFinish` and comes back as `run`. While a backtest is under way the
 * inputs are disabled and the previous result stays visible. Unmounting the panel aborts the run.
 */
import { Play } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { BidiText, useI18n } from '../../foundation/i18n';
import { Button, NumberField } from '../../foundation/ui';
import { formatUsd } from '../common/money';
import { defaultBacktestNotional } from '../common/strategy-settings';
import { BacktestResults } from './backtest-results';
import { backtestWindows, type BacktestWindow } from './date-window';
import { runStrategyBacktest, type BacktestRunRecord } from './run-backtest';

interface BacktestPanelProps {
  /** With the symbol and parameters from the editor, saved or not. */
  strategy: PythonStrategyMeta;
  /** The latest run, displayed until the next one finishes. */
  run: BacktestRunRecord | null;
  /**
   * Called before the backtest begins, while `run` is still the previous one.
   */
  onStart: () => void;
  onFinish: (run: BacktestRunRecord) => void;
}

export function BacktestPanel({ strategy, run, onStart, onFinish }: BacktestPanelProps) {
  const { t } = useI18n();
  const defaultNotional = defaultBacktestNotional(strategy);
  const [period, setPeriod] = useState<BacktestWindow>('1m');
  // Text as typed, passed to the run without being parsed here. The default only fills the field
  // at first; the hint and the results use the current one.
  const [notionalText, setNotionalText] = useState(String(defaultNotional));
  const [isRunning, setIsRunning] = useState(false);
  // Rises with each start, so the results get a new `tradesKey` for each run, already while the
  // old run is displayed.
  const [runCount, setRunCount] = useState(0);

  const results = useRef<HTMLDivElement>(null);

  // The first result would appear below the dialog's edge.
  useEffect(() => {
    // `nearest` scrolls as little as possible, and not at all if the results are already in full
    // view.
    if (run) results.current?.scrollIntoView({ block: 'nearest' });
  }, [run]);

  // A run ends with the window, where alone its result would be seen.
  const running = useRef<AbortController>(null);
  // The ref is read at unmount, not when the effect is set up, so the latest controller is
  // aborted. Before the first start there is none.
  useEffect(() => () => running.current?.abort(), []);

  // The inputs are locked before the wait and released only after the parent has the result.
  async function start(): Promise<void> {
    setIsRunning(true);
    setRunCount(runCount + 1);
    onStart();
    // Each run needs its own controller, because an aborted signal stays aborted.
    running.current = new AbortController();
    const { signal } = running.current;
    // Uses the strategy, period and amount of the render in which the button was clicked; later
    // edits don't reach a run that has begun.
    onFinish(await runStrategyBacktest(strategy, period, notionalText, signal));
    setIsRunning(false);
  }

  return (
    <>
      <div className="flex flex-wrap items-end gap-4">
        <fieldset disabled={isRunning}>
          <legend className="mb-1.5 text-sm font-medium text-soft">
            {t('strategyLab.backtest.window')}
          </legend>
          <div className="flex gap-1">
            {backtestWindows.map((choice) => (
              <Button
                key={choice}
                aria-pressed={choice === period}
                onClick={() => setPeriod(choice)}
              >
                {t(`strategyLab.backtest.period.${choice}`)}
              </Button>
            ))}
          </div>
        </fieldset>
        <div className="relative w-32">
          <NumberField
            label={t('strategyLab.backtest.notional')}
            min={1}
            step={1000}
            disabled={isRunning}
            style={{ paddingLeft: '1.375rem', textAlign: 'left' }}
            value={notionalText}
            onChange={setNotionalText}
          />
          <span
            aria-hidden
            className="pointer-events-none absolute bottom-0 left-2.5 leading-8 text-muted"
          >
            $
          </span>
        </div>
        <Button
          tone="primary"
          busy={isRunning}
          icon={<Play size={13} />}
          onClick={() => void start()}
        >
          {t(isRunning ? 'strategyLab.backtesting' : 'strategyLab.backtest.run')}
        </Button>
      </div>
      <BidiText as="p" className="text-sm text-muted">
        {t('strategyLab.backtest.sizeHint', { amount: formatUsd(defaultNotional) })}
      </BidiText>
      {run && (
        <div ref={results}>
          <BacktestResults run={run} defaultNotional={defaultNotional} tradesKey={runCount} />
        </div>
      )}
    </>
  );
}
