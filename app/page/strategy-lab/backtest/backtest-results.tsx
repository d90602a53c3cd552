import { useMemo } from 'react';
import { etDateOf } from '../../../shared/market-time';
import type { BacktestReply } from '../../../shared/python-strategies';
import { formatPercent, formatSignedPercent } from '../../foundation/format';
import { BidiText, useI18n, type Translate } from '../../foundation/i18n';
import { classNames, Notice } from '../../foundation/ui';
import { ErrorBox } from '../common/error-box';
import { LogBox } from '../common/log-box';
import { formatSignedUsd, formatUsd, pnlColors, toneOfPnl } from '../common/money';
import { StatCell } from '../common/stat-cell';
import { backtestWindows } from './date-window';
import { buildBacktestEquityCurve } from './equity-curve';
import { EquityCurveChart } from './equity-curve-chart';
import type { BacktestRunRecord } from './run-backtest';
import { TradesTable } from './trades-table';

type Summary = BacktestReply['summary'];

function readRange(result: BacktestRunRecord['result']) {
  const { bars = 0, seenAtOnce = bars } = result?.range ?? {};
  return { bars, seenAtOnce };
}

function backtestVerdict(
  { totalPnl, trades, winRate }: Summary,
  { period, result }: BacktestRunRecord,
  t: Translate,
): string {
  if (trades === 0) {
    if (result?.problems?.length) return t('strategyLab.backtest.verdictMistakes');
    const { bars, seenAtOnce } = readRange(result);
    // A longer period would show it no more at once.
    if (seenAtOnce < bars) return t('strategyLab.backtest.verdictNoTradesOfAll');
    const isLongest = period === backtestWindows.at(-1);
    const key = isLongest ? 'verdictNoTradesInLongest' : 'verdictNoTrades';
    return t(`strategyLab.backtest.${key}`, { bars });
  }
  const figures = { pnl: formatUsd(totalPnl), trades, winRate: winRate.toFixed(0) };
  return t(`strategyLab.backtest.verdict${totalPnl >= 0 ? 'Profit' : 'Loss'}`, figures);
}

/** The server writes them in English. */
function Mistakes({ problems }: { problems: string[] }) {
  const { t } = useI18n();
  return (
    <Notice tone="warn">
      <h5 className="font-medium">{t('strategyLab.backtest.mistakes')}</h5>
      <ul dir="ltr" className="list-inside list-disc text-ink">
        {problems.map((problem) => (
          <li key={problem}>{problem}</li>
        ))}
      </ul>
    </Notice>
  );
}

function SummaryFigures({ summary, run }: { summary: Summary; run: BacktestRunRecord }) {
  const { t } = useI18n();
  const problems = run.result?.problems ?? [];
  const { bars, seenAtOnce } = readRange(run.result);
  const { positionNotional, avgQuantity, totalPnl, wins, trades, winRate, maxDrawdown } = summary;
  const tone = toneOfPnl(totalPnl);
  return (
    <>
      <BidiText
        as="p"
        className={classNames('text-lg font-semibold', trades > 0 && pnlColors[tone])}
      >
        {backtestVerdict(summary, run, t)}
      </BidiText>
      {seenAtOnce < bars && (
        <p className="text-soft">{t('strategyLab.backtest.seenAtOnce', { seenAtOnce, bars })}</p>
      )}
      {problems.length > 0 && <Mistakes problems={problems} />}
      <dl className="grid grid-cols-3 gap-2 lg:grid-cols-5">
        <StatCell
          label={t('strategyLab.perf.size')}
          value={formatUsd(positionNotional)}
          sub={t('strategyLab.perf.shares', { count: avgQuantity })}
        />
        <StatCell
          label={t('strategyLab.perf.netPnl')}
          value={formatSignedUsd(totalPnl)}
          sub={positionNotional ? formatSignedPercent((totalPnl / positionNotional) * 100) : ''}
          tone={tone}
          subTone={tone}
        />
        <StatCell
          label={t('strategyLab.perf.trades')}
          value={`${wins}/${trades}`}
          sub={t('strategyLab.perf.won', { wins })}
        />
        <StatCell label={t('strategyLab.perf.winRate')} value={formatPercent(winRate)} />
        <StatCell
          label={t('strategyLab.perf.maxDd')}
          value={formatUsd(maxDrawdown)}
          tone={maxDrawdown > 0 ? 'neg' : 'neutral'}
        />
      </dl>
    </>
  );
}

interface BacktestResultsProps {
  run: BacktestRunRecord;
  defaultNotional: number;
  /** Collapses the list of trades when it changes. */
  tradesKey: number;
}

export function BacktestResults({ run, defaultNotional, tradesKey }: BacktestResultsProps) {
  const { t } = useI18n();
  const { period, result, error } = run;
  const curve = useMemo(
    () => result && buildBacktestEquityCurve(result, defaultNotional),
    [result, defaultNotional],
  );
  // A source may have less history than requested: Yahoo has 29 days of minute bars.
  const startDate = etDateOf(result?.range?.start) ?? run.startDate;
  return (
    <div className="flex flex-col gap-3 border-t border-line pt-3">
      <p className="figure self-start text-sm text-muted">
        {t(`strategyLab.backtest.period.${period}`)} · {startDate}–{run.endDate}
      </p>
      {error && <ErrorBox text={t('strategyLab.backtest.error', { error })} />}
      {result && !result.summary && (
        <p className="text-soft">{t('strategyLab.backtest.noSummary')}</p>
      )}
      {result?.summary && (
        <>
          <SummaryFigures summary={result.summary} run={run} />
          {curve && (
            <div className="flex flex-col gap-1 rounded-md border border-line p-3">
              <h5 className="font-medium">{t('strategyLab.backtest.equityTitle')}</h5>
              <EquityCurveChart curve={curve} height={260} />
              <p className="text-xs text-muted">{t('strategyLab.backtest.equityNote')}</p>
            </div>
          )}
          {result.trades && result.trades.length > 0 && (
            <TradesTable key={tradesKey} trades={result.trades} />
          )}
          {result.output && result.output.length > 0 && (
            <div className="flex flex-col gap-1">
              <h5 className="font-medium">{t('strategyLab.backtest.output')}</h5>
              <LogBox label={t('strategyLab.backtest.output')} text={result.output.join('\n')} />
            </div>
          )}
          <p className="text-xs text-muted">{t('strategyLab.backtest.hypothetical')}</p>
        </>
      )}
    </div>
  );
}
